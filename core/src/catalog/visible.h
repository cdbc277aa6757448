#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "store/people.h"

// What one caller may see of the people's tables.
namespace tavro {

// Found out once for each call and passed down. Keeps a reference to the person.
class Sight {
  public:
    // Reads the access policies that are in force on the connection that serves the call.
    Sight(db::Connection& db, const Person& person);

    const Person& person() const { return person_; }
    bool sees(std::string_view table) const { return !person_.hides_table(table); }
    bool sees(std::string_view table, std::string_view column) const { return !person_.hides_column(table, column); }

  private:
    const Person& person_;
};

struct VisibleField {
    std::string name;
    std::string type;  // the catalogue's word for it, else the declared SQL type in lower case
    std::string description;
};

// In the table's order. A table that is hidden, unknown or a view is refused with the list of those that the caller
// sees.
std::vector<VisibleField> visible_columns(db::Connection& db, const Sight& sight, std::string_view table);

std::vector<std::string> names_of(const std::vector<VisibleField>& fields);

}  // namespace tavro
