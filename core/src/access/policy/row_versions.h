#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "db/connection.h"
#include "policy/effective.h"

namespace tavro {

// SQL that finds the row to which the history gives such a key: what stands behind FROM. The row is `t`.
std::string row_with_key(const std::string& table, const std::vector<std::string>& key_columns, std::string_view key);
// SQL that gives 1 if the rule shows the row `t`, else 0.
std::string shows_row(const TeamRule& rule);

// What the rules of a caller's teams show of a table's rows as they were before and after each recorded change. A rule
// reads other tables as they are now. Where the history cannot tell how a row was, no rule shows it.
class RowVersions {
  public:
    // For each rule, in their order, whether it shows the row.
    using Shown = std::vector<bool>;
    struct Change {
        Shown before, after;
    };

    // The connection is a reader with the policy functions, and no other RowVersions uses it meanwhile. The rules point
    // into the caller's policy.
    RowVersions(db::Connection& db, std::string table, std::vector<std::string> key_columns,
                const std::vector<TeamRule>& rules);

    // What a statement says that has a column for each rule, from that one on.
    Shown judgement(const db::Statement& statement, int first) const;

    // For a change of a row that exists and is shown so now. The changes of one row are asked for from the newest to
    // the oldest.
    const Change& around(const std::string& row_key, std::int64_t id, const Shown& now);

  private:
    // A column that a rule may read.
    struct Column {
        std::string name;
        bool keeps_any_type;  // the history holds its numbers as texts, and nothing tells them from texts
    };
    // One row, with the changes undone that are not older than `first`.
    struct Row {
        std::vector<db::Value> values;  // of the columns that a rule may read
        std::vector<bool> unclear;
        std::int64_t first;
        std::optional<Shown> shown;  // what the rules show of these values, once it was asked
        Change change;               // around the last changes that were undone
    };
    // The table of one row that the rules are asked about. It goes after the statements that use it.
    struct AskedRow {
        explicit AskedRow(db::Connection& connection) : db(connection) {}
        ~AskedRow();
        db::Connection& db;
    };

    void find_columns(const std::vector<TeamRule>& rules);
    void prepare(const std::vector<TeamRule>& rules);
    Row load(const std::string& row_key);
    void undo_statement(const std::string& row_key, Row& row);
    void undo(Row& row, std::string_view column, db::Value value) const;
    const Shown& shown(Row& row);

    const std::string table_;
    const std::vector<std::string> key_columns_;
    const std::size_t rules_;
    std::vector<std::string> order_;  // the table's columns
    std::vector<Column> columns_;
    bool reads_computed_column_ = false;
    AskedRow asked_;
    std::optional<db::Statement> load_, older_, put_, judge_;
    std::map<std::string, Row> rows_;
    std::optional<Change> always_;  // where every rule shows every row
};

}  // namespace tavro
