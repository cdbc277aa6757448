#pragma once

#include "base/files.h"
#include "db/connection.h"
#include "store/store.h"

namespace tavro {

// Rows that were read and wait to be written, so that nobody holds the writer for as long as a query takes. They lie in
// an encrypted file of their own, which goes with the buffer.
class RowBuffer {
  public:
    // Keeps all rows of the statement.
    RowBuffer(const Store& store, db::Statement& rows);

    // The columns of the table take the values in their order.
    void write_into(db::Connection& writer, const std::string& table);

  private:
    const TemporaryFile file_;
    db::Connection db_;
    const int columns_;
};

}  // namespace tavro
