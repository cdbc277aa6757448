#include "store/row_buffer.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

constexpr std::size_t kKeyBytes = 32;
// They are written in some 100 ms.
constexpr std::int64_t kLargeBytes = 4 << 20;

std::string insertion(const std::string& table, int columns) {
    return fmt::format("INSERT INTO {} VALUES({})", table,
                       join(std::vector<std::string>(static_cast<std::size_t>(columns), "?"), ","));
}

void copy_row(const db::Statement& row, db::Statement& insert) {
    for (int column = 0; column < row.columns(); ++column) insert.bind(column + 1, row.value(column));
    insert.step();
    insert.reset();
}

}  // namespace

RowBuffer::RowBuffer(const Store& store, db::Statement& rows)
    : file_(store.file()), db_(db::Connection::writer(file_.path())), columns_(rows.columns()) {
    // Nobody needs the file after a crash.
    db_.batch(
        fmt::format("PRAGMA key=\"x'{}'\"; PRAGMA journal_mode=OFF; PRAGMA synchronous=OFF;", random_hex(kKeyBytes)));
    std::vector<std::string> names;
    for (int column = 0; column < columns_; ++column) names.push_back(fmt::format("c{}", column));
    db_.run(fmt::format("CREATE TABLE kept({})", sql::idents(names)));
    db::Transaction transaction(db_);
    auto insert = db_.prepare(insertion("kept", columns_));
    for (; rows.step(); ++rows_) copy_row(rows, insert);
    transaction.commit();
    unwritten_ = db_.prepare("SELECT * FROM kept ORDER BY rowid");
}

bool RowBuffer::is_large() { return db_.count("PRAGMA page_count") * db_.count("PRAGMA page_size") > kLargeBytes; }

bool RowBuffer::write_into(db::Connection& writer, const std::string& table, const std::function<bool()>& is_over) {
    auto insert = writer.prepare(insertion(table, columns_));
    while (unwritten_->step()) {
        copy_row(*unwritten_, insert);
        if (is_over()) return true;
    }
    return false;
}

}  // namespace tavro
