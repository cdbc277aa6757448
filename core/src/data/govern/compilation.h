#pragma once

#include <string>
#include <vector>

#include "govern/records.h"
#include "policy/effective.h"
#include "store/store.h"

namespace tavro {

// The person who reads when a policy is tried. They have the right to read and an address that nobody can have.
Person sample_member();

// A specification that holds against the workspace's tables. It counts only when there is no error.
struct CompiledPolicy {
    PolicySpec spec;
    RowScopes scopes;
    std::vector<SpecError> errors;

    bool valid() const { return errors.empty(); }
};

// Reads the specification, binds it to the tables that exist now, and makes its views as for a reader. No row is read.
CompiledPolicy compile_policy(Store& store, const Principal& principal, const Json& spec);

// The table that an error's path is about; the path itself when it is about none.
std::string table_at(std::string_view path);

// What SQLite has against the views of the tables that the policy fits. Throws when the check did not finish.
std::vector<SpecError> view_errors(Store& store, const Principal& principal, const CompiledPolicy& compiled,
                                   UserTables tables);

}  // namespace tavro
