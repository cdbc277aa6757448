#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "db/connection.h"

// The sealed table that one connector stream fills: the mapped columns, the system columns, and a view `<table>_active`
// of the rows that the provider still has. What writes here runs in the caller's transaction.
namespace tavro {

// The table fields of a stream's entry in its connector's definition.
struct StreamShape {
    std::string connector;
    std::string name;
    std::string target_table;
    std::vector<std::string> key_columns;
    std::vector<std::string> mapping;                       // the mapped columns, in the order of the definition
    std::map<std::string, std::string, std::less<>> types;  // see type_of
    std::optional<std::string> created_at, updated_at, deleted_flag;  // the columns with the provider's own markers
    bool raw = false;                                                 // keeps the provider's record
    bool connection_in_key = true;

    std::string type_of(std::string_view column) const {
        const auto type = types.find(column);
        return type == types.end() ? "text" : type->second;
    }
    std::string owner() const { return "connector:" + connector + "/" + name; }
    // The owner of the table once the stream has left it as an archive.
    std::string archive_owner() const { return "detached:" + connector + "/" + name; }
};
// Members that are missing or of another kind take their defaults.
StreamShape stream_shape(std::string_view connector, const Json& stream);
// The shapes of a definition's `streams`, in their order.
std::vector<StreamShape> stream_shapes(std::string_view connector, const Json& spec);

// Each stream of every connector, with its entry in the definition; by the connectors' names.
std::vector<std::pair<StreamShape, Json>> all_streams(db::Connection& db);
// The first stream of any connector that fills this table.
std::optional<StreamShape> stream_for_table(db::Connection& db, std::string_view table);

// A cursor and a state tell how far one table was filled. With another table they would skip the older records.
void forget_stream_progress(db::Connection& db, const StreamShape& stream);

// Creates the table, sealed to its stream.
void sealed_table_create(db::Connection& db, const StreamShape& shape);

// Adds the columns that an existing table lacks, and gives their names. Nothing is dropped, renamed or retyped.
std::vector<std::string> stream_table_extend(db::Connection& db, const StreamShape& shape);

// Makes `<table>_active` anew. Refuses when somebody else's object has that name.
void stream_active_view_create(db::Connection& db, std::string_view table);
// Leaves an object of that name alone which is not the generated view.
void stream_active_view_drop(db::Connection& db, std::string_view table);
// These views by the name of their table.
std::map<std::string, std::string> stream_active_views(db::Connection& db);

// Whether rows are known by (_source_id, _connection), or by _source_id alone as in older tables.
bool table_keyed_by_connection(db::Connection& db, std::string_view table);

}  // namespace tavro
