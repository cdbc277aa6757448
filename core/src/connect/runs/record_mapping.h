#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "base/json.h"
#include "catalog/connector_spec.h"
#include "db/connection.h"
#include "imports/cells.h"
#include "store/store.h"
#include "transforms/column_script.h"

// How the records that a stream's code emits become rows of its table. A mapping is read from the workspace once;
// applying it touches neither database nor network, and never fails.
namespace tavro {

struct FetchTransform {
    std::string name;                    // "<pack>.<transform>"
    std::optional<ColumnScript> script;  // absent while no person has granted it: the column then gets NULL
    std::vector<std::int64_t> arguments;
};

struct MappedColumn {
    std::string name;
    std::string path;  // dotted, into the record
    std::string type;  // the catalogue's word for the column of the table
    // The type follows from the values (runs/column_types.h), and `_raw` holds those that have no place in it.
    bool is_learned = false;
    int decimals = 0;  // of its texts of numbers, behind the point
    std::optional<FetchTransform> transform = {};
};

struct RecordMapping {
    std::vector<MappedColumn> columns;
    std::vector<std::string> key_columns;
    std::optional<std::string> cursor_field = {};
    bool cursor_is_time = false;  // the column that takes it is declared to hold times
    bool raw = false;
    std::optional<std::string> deleted_flag = {};  // the column with the service's mark of a deleted record
    // The records' members of which a column takes something. When given, the other ones are told of.
    std::optional<std::set<std::string, std::less<>>> mapped_members = {};
    std::vector<std::string> no_value = {};  // as in CellFormat
};

// The members of a record to which these paths ({column: path}) may lead.
std::set<std::string, std::less<>> members_in(const Json& paths);

// A value of a record as a column of the type holds it.
Json column_value(const Json& found, std::string_view type);

// The mapping of a stream, with the column types of its table and the grants as they are now.
RecordMapping record_mapping(const Store& store, db::Connection& db, const StreamSpec& stream);
// The same with other paths ({column: path}) in place of the stream's `mapping`.
RecordMapping record_mapping(const Store& store, db::Connection& db, const StreamSpec& stream, const Json& paths);

// Refuses a stream that transforms a column with an extension to which no person has granted the `fetch` hook.
void check_fetch_transforms(db::Connection& db, const StreamSpec& stream);

// The numbers that a column of the type real changed, because they have more digits than it holds.
struct RoundedNumbers {
    std::size_t count = 0;
    std::string example;  // as the provider wrote it
};

// The values of a column that its transform was given. Blank ones don't count.
struct TransformedValues {
    std::string transform;  // its name
    std::size_t count = 0;
    std::size_t lost = 0;  // it gave nothing for them
};

// What the records were like that a script has emitted so far.
struct RecordCounts {
    std::size_t fetched = 0;               // all
    std::size_t key_missing = 0;           // those that gave no row
    std::vector<std::size_t> misses = {};  // for each mapped column, the records in which its path found nothing
    std::vector<bool> left_out = {};       // for each one, whether a record lacked it that is not marked deleted
    std::map<std::string, RoundedNumbers> rounded = {};         // by the column
    std::map<std::string, TransformedValues> transformed = {};  // by the column
    std::set<std::string> unmapped = {};  // the first members of records with a value that no column takes

    void note_unmapped(std::string_view member);
};

struct RowsResult : RecordCounts {
    std::vector<Json> rows = {};                        // each {column: value}, in the order of the mapping
    std::vector<Json> raws = {};                        // the record of each row; empty unless the stream keeps them
    std::vector<std::size_t> keys = {}, contents = {};  // of the record of each row, as hashes
    std::vector<Json> cursors = {};                     // of the records whose cursor can be the time of a change
};

// The records are JSON texts, as the sandbox gives them, and are counted after those `before`. When the code has read a
// CSV file, `file_cells` tells how the texts for columns of numbers and dates are written.
RowsResult records_to_rows(const RecordMapping& mapping, std::span<const std::string> records,
                           std::optional<CellFormat> file_cells = {}, RecordCounts before = {});

// The columns whose path found nothing in any of the records; none when there was no record.
std::vector<std::string> mapping_never_matched(const RecordMapping& mapping, const RecordCounts& records);

// Two numbers compare as numbers, anything else as text, which puts ISO timestamps in the order of time.
bool cursor_greater(const Json& a, const Json& b);
void keep_greater_cursor(std::optional<Json>& greatest, const Json& value);
// A cursor that is stored as a text, for the comparison with one that a record has.
Json stored_cursor(const std::string& text, const Json& of_record);

}  // namespace tavro
