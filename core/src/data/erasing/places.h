#pragma once

#include <span>
#include <string>
#include <string_view>

#include "db/connection.h"

// What becomes of the catalogue's tables when a person is erased. Whatever stands in none of these lists stays, and is
// named to whoever erases: so a new table is never forgotten, and loses nothing that somebody still needs.
namespace tavro {

// A table of records, of which each goes as a whole when it holds one of the person's texts.
struct RecordTable {
    std::string_view table;
    // SQL that is true for the records that may go; the others still do something.
    std::string_view may_go = "true";
    // SQL for the table and the key of the people's row that a record is about, whose end is also the record's.
    std::string_view row = {};
};
std::span<const RecordTable> record_tables();

// A column that loses its value while the rest of the entry stays.
struct ErasedValue {
    std::string_view table, column, assignment;
    std::string_view may_go = "true";
};
std::span<const ErasedValue> erased_values();

// A column that says who did something. In every table of the catalogue, that name gives way to kNobody.
bool names_a_doer(std::string_view column);
inline constexpr std::string_view kNobody = "erased";

// What people call an entry of the table, and SQL for its name; a table that is not listed is called by its own name.
struct Subject {
    std::string_view table, word, name = {};
};
const Subject* subject_of(std::string_view table);

}  // namespace tavro
