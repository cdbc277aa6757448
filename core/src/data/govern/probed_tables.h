#pragma once

#include <map>
#include <set>
#include <string>

#include "policy/effective.h"

// A policy's leak probes read thousands of rows of each table that it shows. After a change of the schema only the
// tables that it concerns are probed again.
namespace tavro {

// The tables and views at one moment.
struct Schema {
    UserTables tables;
    std::map<std::string, std::string> definitions;  // the SQL by the name in lower case
    bool operator==(const Schema&) const = default;
};
Schema read_schema(db::Connection& db);

// For each table that the policy shows, a digest of all that the policy's view of it is made from: its definition, the
// row condition, and the definitions of the tables that the condition reads.
using TableDigests = std::map<std::string, std::string>;
TableDigests table_digests(const PolicySpec& spec, const RowScopes& scopes, const Schema& schema);

// The tables whose digest is not the one with which they passed.
std::set<std::string> changed_tables(const TableDigests& digests, const Json& passed);

}  // namespace tavro
