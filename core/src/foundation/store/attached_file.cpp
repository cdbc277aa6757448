#include "store/attached_file.h"

#include <fmt/format.h>

#include "base/files.h"
#include "db/sql.h"

namespace tavro {

AttachedFile::AttachedFile(db::Connection& writer, std::string schema, const std::filesystem::path& file,
                           std::string_view key)
    : writer_(writer), detach_("DETACH DATABASE " + sql::ident(schema)) {
    // SQLite would read a relative path that begins with "file:" as an address.
    writer.run("ATTACH DATABASE ? AS ? KEY ?", std::filesystem::absolute(file).string(), schema,
               fmt::format("x'{}'", key));
}

AttachedFile::~AttachedFile() { sqlite3_exec(writer_.handle(), detach_.c_str(), nullptr, nullptr, nullptr); }

WorkspaceCopy::WorkspaceCopy(db::Connection& db, const std::filesystem::path& file, std::string_view key)
    : db_(db), file_(db, "copy", file, key), moment_(db) {
    // SQLite settles what a transaction sees when it first reads.
    db.count("SELECT count(*) FROM main.sqlite_master");
}

void WorkspaceCopy::write() {
    db_.batch("SELECT sqlcipher_export('copy');");
    moment_.commit();
}

std::uintmax_t copy_size(db::Connection& db) {
    const auto pages = db.count("PRAGMA page_count") - db.count("PRAGMA freelist_count");
    return static_cast<std::uintmax_t>(pages * db.count("PRAGMA page_size"));
}

void remove_copy(const std::filesystem::path& file) {
    remove_if_present(file);
    remove_if_present(file.string() + "-journal");
}

}  // namespace tavro
