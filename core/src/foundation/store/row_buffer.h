#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "base/files.h"
#include "db/connection.h"
#include "store/store.h"

namespace tavro {

// Rows that were read and wait to be written, so that nobody holds the writer for as long as a query takes. They lie in
// an encrypted file of their own, which goes with the buffer. (Views.APersistedViewIsComputedWhileOthersWrite)
class RowBuffer {
  public:
    // Keeps all rows of the statement.
    RowBuffer(const Store& store, db::Statement& rows);

    std::int64_t rows() const { return rows_; }
    // Whether writing them takes longer than others should wait for the writer.
    bool is_large();

    // Writes the next rows until `is_over` says so, which is asked after each. False when none is left. The columns of
    // the table take the values in their order.
    bool write_into(
        db::Connection& writer, const std::string& table, const std::function<bool()>& is_over = [] { return false; });

  private:
    const TemporaryFile file_;
    db::Connection db_;
    const int columns_;
    std::int64_t rows_ = 0;
    std::optional<db::Statement> unwritten_;
};

}  // namespace tavro
