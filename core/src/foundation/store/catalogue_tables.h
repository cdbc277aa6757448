#pragma once

#include <array>
#include <span>
#include <string_view>

// What happens to the tables of the catalogue beside the code that keeps them.
namespace tavro {

// Whether people may read a table through SQL.
enum class Reading { closed, open };

// How an import brings along what the file has in a table.
struct Importing {
    // What becomes of a row that the workspace has too.
    enum class Merge {
        none,     // the table is not imported
        replace,  // by its key
        keep,     // by its key: the workspace's row stays
        append,   // the ids are automatic, so rows are the same when all their other values are
    };
    Merge merge = Merge::none;
    std::string_view condition = "true";  // which rows of the file are taken; not for Merge::append
};

// What goes when a person is erased. The rest stays, and is named to whoever erases.
struct Erasing {
    // SQL that is true for the records that may go; the others still do something. Each goes as a whole when it holds
    // one of the person's texts.
    std::string_view may_go = {};
    // SQL for the table and the key of the people's row that a record is about, whose end is also the record's.
    std::string_view row = {};
    // Where the rest of the record stays: the SET that takes the place of its values. Each begins with the column in
    // which the texts are looked for.
    std::array<std::string_view, 2> set = {};
};

struct CatalogueTable {
    std::string_view name;
    Reading reading = Reading::closed;
    Importing importing = {};
    Erasing erasing = {};
    // What people call an entry of the table, and SQL for its name where that is not its key. One without a word is
    // called a row of its table.
    struct {
        std::string_view word = {}, name = {};
    } entry = {};
};

// In the order in which an import copies and an erasure empties them.
std::span<const CatalogueTable> catalogue_tables();

// The row of that table, in any capitals. A table without one is closed, not imported and not emptied.
const CatalogueTable& catalogue_table(std::string_view name);

}  // namespace tavro
