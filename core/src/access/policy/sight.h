#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "policy/views.h"
#include "store/people.h"
#include "store/store.h"

namespace tavro {

// What one caller may see of the people's tables.
// Found out once for each call and passed down. Keeps a reference to the person.
class Sight {
  public:
    Sight(Store& store, const Person& person) : person_(person), granted_(policy_views_for_caller(store, person)) {}

    bool bound_by_policy() const { return granted_.has_value(); }
    bool sees(std::string_view table) const;
    bool sees(std::string_view table, std::string_view column) const;
    // False where the policies may keep rows back.
    bool sees_every_row(std::string_view table) const;
    // Whether the policies find out from this table what the caller may see.
    bool rests_on(std::string_view table) const;
    // How the policies reduce the values of a column that the caller sees; absent when they do not.
    std::optional<std::string> mask(std::string_view table, std::string_view column) const;

    // What the policies grant; absent when none applies.
    const std::optional<VisibleTables>& granted() const { return granted_; }

  private:
    const VisibleColumn* granted_column(std::string_view table, std::string_view column) const;

    const Person& person_;
    const std::optional<VisibleTables> granted_;
};

}  // namespace tavro
