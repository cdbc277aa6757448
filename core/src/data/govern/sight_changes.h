#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// Compares what people see as members of some teams with what they would see as members of others: the tables, and in
// each of them the rows and the columns. It asks the policies' rules, so the size of a table does not matter; the rows
// are only counted to tell how many they are, and in the first tables alone. Only somebody who sees everything may be
// told the result.
class SightChanges {
  public:
    using Teams = std::vector<std::string>;

    // A rule can give each person other rows, so they are counted for one person only.
    SightChanges(Store& store, bool counts_rows);

    // Null for a person who would see the same, else {opens, closes, changes, sees}, as team_preview gives it.
    Json of(const Person& person, const Teams& before, const Teams& after);

  private:
    // What the members of certain teams see.
    struct Shown {
        Caller member;
        EffectivePolicy policy;
        VisibleTables tables;
    };
    const Shown& shown_to(const Person& person, const Teams& teams);

    Json between(const Shown& before, const Shown& after);
    Json table_change(const std::string& table, const Shown& before, const Shown& after, bool is_counted);
    Json rows_change(const std::string& table, const Shown& before, const Shown& after, bool is_counted);

    Store& store_;
    const bool counts_rows_;
    std::map<std::string, Shown> known_;  // by the policies and what is hidden from the person besides
    std::map<std::pair<const Shown*, const Shown*>, Json> changes_;
};

}  // namespace tavro
