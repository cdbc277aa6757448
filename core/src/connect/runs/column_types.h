#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "policy/caller.h"
#include "runs/record_mapping.h"
#include "runs/stream_records.h"

// The types of the columns that a remote tool's records fill. Nobody declares them, so they follow from the values: a
// column holds numbers where all values are numbers of JSON that it keeps as they are, else texts.
namespace tavro {

// What the values of one field have in common.
class ValuesSeen {
  public:
    // Null tells nothing.
    void add(const Json& value);
    // Whether a column of this type keeps all of them as they are.
    bool fit(std::string_view type) const;
    // "integer", "real" or "text"; absent before the first value.
    std::optional<std::string_view> type() const;

  private:
    bool any_ = false, others_ = false, fractions_ = false;
    bool large_ = false;  // whole numbers that a double may round
};

// Whether a column of this type may get another one by its values.
bool follows_values(std::string_view type);

// Marks a column of a stream's table as one whose type follows from its values.
void note_learned_column(db::Connection& db, std::string_view table, std::string_view column);

// Gives such a column the type, and its stored values the form that they have in it. False when one of them has no
// place there: then the column stays as it is.
bool give_column_type(db::Connection& db, std::string_view table, std::string_view column, std::string_view type);

// Makes the rows of a run fit the columns of numbers whose types follow from earlier values.
class FittedRows {
  public:
    // What the references name must outlive this.
    FittedRows(const Caller& caller, const StreamRun& run, const RecordMapping& mapping, bool dry_run);

    // A column of whole numbers that gets a fraction holds any number from then on, and a key that gets a text any
    // text. Another column stays empty where a text comes, because one text among its numbers would make every
    // comparison wrong. Gives the fields whose values are then in `_raw` alone.
    std::set<std::string> fit(std::vector<Json>& rows);

  private:
    struct Column {
        std::string name, field, type;
        bool is_key;
        std::string refused = {};  // the type for which its stored values were read in vain
    };
    bool widen(Column& column, std::string_view type) const;

    const Caller& caller_;
    const StreamRun& run_;
    const bool dry_run_;
    std::vector<Column> columns_;
};

}  // namespace tavro
