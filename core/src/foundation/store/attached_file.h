#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "db/connection.h"

// Other encrypted database files on a connection that may write. It must be outside a transaction, because ATTACH and
// DETACH cannot run in one. A key is 64 hexadecimal characters.
namespace tavro {

// While this lives, SQL finds the file's tables under the schema name. So does a name without a schema that the
// workspace lacks: a statement that may find nothing there, such as DROP ... IF EXISTS, must say "main.".
class AttachedFile {
  public:
    AttachedFile(db::Connection& writer, std::string schema, const std::filesystem::path& file, std::string_view key);
    ~AttachedFile();
    AttachedFile(const AttachedFile&) = delete;
    AttachedFile& operator=(const AttachedFile&) = delete;

  private:
    db::Connection& writer_;
    const std::string detach_;
};

// A copy of the whole workspace, as it is when this is made, into a missing or empty file.
class WorkspaceCopy {
  public:
    WorkspaceCopy(db::Connection& db, const std::filesystem::path& file, std::string_view key);
    void write();

  private:
    db::Connection& db_;
    const AttachedFile file_;
    db::Transaction moment_;
};

// The bytes that such a copy takes at most.
std::uintmax_t copy_size(db::Connection& db);

// Removes such a copy, if it is there. A journal that was left beside it would be played into the next file of its
// name.
void remove_copy(const std::filesystem::path& file);

}  // namespace tavro
