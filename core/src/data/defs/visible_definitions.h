#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "guard/authorizers.h"
#include "policy/caller.h"
#include "policy/caller_reader.h"
#include "policy/sight.h"
#include "seal/seal_guard.h"
#include "store/dependencies.h"
#include "store/store.h"

namespace tavro {

// Which views, checks and questions exist for a person: those whose SQL they may read. The names, measures and errors
// of the others would tell of hidden tables. Found out once for each call.
class VisibleDefinitions {
  public:
    explicit VisibleDefinitions(const Caller& caller);
    VisibleDefinitions(const VisibleDefinitions&) = delete;

    // Whether the person may read what the SQL reads. SQL that no longer compiles is judged by the names in it for a
    // person with hidden entries, and is never visible under an access policy.
    bool contains(std::string_view sql);
    bool contains_view(std::string_view name);
    // The columns of a view as the person reads it; absent where they cannot.
    std::optional<std::vector<std::string>> columns_of_view(std::string_view name);
    bool contains_definition(const Definition& definition);

    // Whether something of what the SQL reads is kept from this person, who must then neither replace nor drop its
    // definition. SQL that no longer compiles for anybody is judged by the tables that it names. A view is never hidden
    // from its author, who could not get rid of it otherwise once something is gone that it reads.
    bool hides(std::string_view sql);
    bool hides_view(std::string_view name);

    bool bound_by_policy() const { return bound_; }

  private:
    // Throws Unfinished where the policies for a table that the SQL reads are being checked.
    db::Statement compile(std::string_view sql);
    // Whether something is kept from the person of what the SQL names, or of what that reads.
    bool names_hidden(std::string_view sql) const;

    const Caller& caller_;
    const Sight& sight_;   // the caller's
    const Person person_;  // with what is hidden from them
    Refusals reasons_;
    const bool bound_;
    CallerReader reader_;  // carries the person's rules; has views where a policy binds them
};

// The SQL by which a definition reads; absent when there is no such definition.
std::optional<std::string> sql_of(db::Connection& db, const Definition& definition);

// Whether the SQL finds for the caller what is stored, in every row that it reads. Whatever is concluded from its
// answer for others asks this. Throws when it does not compile.
bool reads_all_in_full(db::Connection& db, const Sight& sight, const std::string& sql);

// Refuses a caller who sees less than everything and replaces or drops a view that another person defined, or the same
// person through an agent client that sees more. Others go on reading the view with their own sight, so the caller
// could put what is kept from them under a name that seems harmless and is copied on.
void refuse_view_of_others(db::Connection& db, const Caller& caller, std::string_view name);

// What the catalogue says of a table or a view; absent also when it is hidden from the person.
std::optional<TableOwnership> seen_object(db::Connection& db, const Sight& sight, VisibleDefinitions& visible,
                                          std::string_view name);

}  // namespace tavro
