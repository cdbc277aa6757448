#pragma once

#include <functional>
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

// Since when a caller has seen the rows of a table as they see them now. The rules of their teams judge the row as it
// was between its changes; what a rule looks up in other tables, it reads as that is now. Where the history cannot tell
// how a row was, no rule shows it.
class RowVersions {
  public:
    // For each rule, in their order, whether it shows the row.
    using Shown = std::vector<bool>;
    // Whether the caller sees the same columns of a row either way.
    using LookAlike = std::function<bool(const Shown&, const Shown&)>;

    // The connection is a reader with the policy functions, and no other RowVersions uses it meanwhile. The rules point
    // into the caller's policy.
    RowVersions(db::Connection& db, std::string table, std::vector<std::string> key_columns,
                const std::vector<TeamRule>& rules, LookAlike look_alike);

    // What a statement says that has a column for each rule, from that one on.
    Shown judgement(const db::Statement& statement, int first) const;

    // What a change is to the caller. An arrival brought the row into view.
    enum class Change { unseen, arrival, seen };
    // For a change of a row that exists and is shown so now. The changes of one row are asked for from the newest to
    // the oldest.
    Change judge(const std::string& row_key, std::int64_t id, const Shown& now);

  private:
    // A column that a rule may read.
    struct Column {
        std::string name;
        bool keeps_any_type;  // the history holds its numbers as texts, and nothing tells them from texts
    };
    // One row, with the changes undone that are not older than `undone`.
    struct Row {
        std::int64_t first;  // the oldest change that the caller may see, as far as it is known
        std::int64_t undone;
        Shown shown;
        std::vector<db::Value> values = {};  // of the columns that a rule may read
        bool arrives = false;                // with the first change
    };
    // The table of one row that the rules are asked about. It goes after the statements that use it.
    struct AskedRow {
        explicit AskedRow(db::Connection& connection) : db(connection) {}
        ~AskedRow();
        db::Connection& db;
    };

    void find_columns(const std::vector<TeamRule>& rules);
    void prepare(const std::vector<TeamRule>& rules);
    Row load(const std::string& row_key, const Shown& now);
    void undo_write(const std::string& row_key, Row& row);
    Shown shown(const std::vector<db::Value>& values);

    const std::string table_;
    const std::vector<std::string> key_columns_;
    const std::size_t rules_;
    const LookAlike look_alike_;
    std::vector<std::string> order_;  // the table's columns
    std::vector<Column> columns_;
    bool reads_computed_column_ = false;
    AskedRow asked_;
    db::Statement beginning_;
    std::optional<db::Statement> load_, older_, put_, judge_;  // absent where every rule shows every row
    std::map<std::string, Row> rows_;
};

}  // namespace tavro
