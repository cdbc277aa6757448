#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "runs/record_mapping.h"

// The types of the columns that a remote tool's records fill. Nobody declares them, so they follow from the values: a
// column holds numbers or flags where all values are such and it keeps them as they are, else texts. Whoever gives such
// a column another type, by `connector_stream_set`, has declared it.
namespace tavro {

// What the values of one field have in common. Null and an empty text tell nothing.
class ValuesSeen {
  public:
    void add(const Json& value);
    // "boolean", "integer", "real" or "text"; absent before the first value.
    std::optional<std::string_view> type() const;
    // Many services write numbers as texts, all with as many digits behind the point: 950.00. A version is written
    // otherwise: 1.9 and 1.10. The number of these digits, or 0 without such texts.
    int decimals() const { return decimals_.value_or(0); }

  private:
    bool flags_ = false, numbers_ = false, others_ = false, fractions_ = false;
    bool large_ = false;  // whole numbers that a double may round
    std::optional<int> decimals_;
};

// Whether a column of this type may get another one by its values.
bool follows_values(std::string_view type);
// Whether a stored column is to get this type, which its values have. One of any numbers holds whole ones too.
bool takes_type_of_values(db::Connection& db, std::string_view table, std::string_view column, std::string_view type);

// Marks a column of a stream's table as one whose type follows from its values.
void note_learned_column(db::Connection& db, std::string_view table, std::string_view column, int decimals);

// Gives such a column the type, and its stored values the form that they have in it: texts where one of them has no
// place there, which may be that of a deleted record or of another connection. Gives the type that it has now.
std::string retype_column(db::Connection& db, std::string_view table, std::string_view column, std::string_view type,
                          int decimals = 0);

struct RunBasis;

// Makes the rows of a run fit the columns whose types follow from earlier values.
class FittedRows {
  public:
    // The basis must outlive this.
    explicit FittedRows(const RunBasis& basis);

    // A column of whole numbers that gets a fraction holds any number from then on, and a key that gets a text any
    // text. Another column stays empty where a text comes, because one text among its numbers would make every
    // comparison wrong. Gives the fields whose values are then in `_raw` alone.
    std::set<std::string> fit(std::vector<Json>& rows);

  private:
    struct Column {
        std::string name, field, type;
        int decimals;
        bool is_key;
    };
    void widen(Column& column, std::string_view type) const;

    const RunBasis& basis_;
    std::vector<Column> columns_;
};

}  // namespace tavro
