#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "policy/views.h"
#include "store/people.h"
#include "store/store.h"

namespace tavro {

// What one caller may see of the people's tables: their hidden entries and their access policies together. It is made
// once for each call and passed down, and keeps a reference to the person.
class Sight {
  public:
    Sight(Store& store, const Person& person) : person_(person), granted_(policy_views_for_caller(store, person)) {}
    // For a caller who has already found that no policy binds the person.
    static Sight without_policy(const Person& person) { return Sight(person); }

    const Person& person() const { return person_; }
    bool bound_by_policy() const { return granted_.has_value(); }
    bool sees(std::string_view table) const;
    bool sees(std::string_view table, std::string_view column) const;
    // False where the policies may keep rows back.
    bool sees_every_row(std::string_view table) const;
    // Whether the policies read this table to decide which rows the caller sees.
    bool rests_on(std::string_view table) const;
    // How the policies reduce the values of a column that the caller sees; absent when they do not.
    std::optional<std::string> mask(std::string_view table, std::string_view column) const;

    // What the policies grant; absent when none applies.
    const std::optional<VisibleTables>& granted() const { return granted_; }

  private:
    explicit Sight(const Person& person) : person_(person) {}
    const VisibleColumn* granted_column(std::string_view table, std::string_view column) const;

    const Person& person_;
    const std::optional<VisibleTables> granted_;
};

}  // namespace tavro
