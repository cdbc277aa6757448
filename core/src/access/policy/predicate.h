#pragma once

#include <set>
#include <string>
#include <string_view>

namespace tavro {

// The SQL that people write into a policy: a scope's SELECT or a table's row condition. Gives it with "$person.email"
// as the call tavro_person_email() and "$team" as the team's name; inside quotes the name is plain content. Refuses
// comments, a second statement, unclosed quotes and brackets, and parentheses that would end the expression around it.
std::string check_predicate(std::string_view text, std::string_view team);

// Whether a checked predicate gives each reader rows of their own.
bool asks_who_reads(std::string_view predicate);

// Every word of a checked predicate that stands where SQL can name a table, in lower case. The tables need not exist.
// The set may hold other words too, but it misses no table.
std::set<std::string> tables_named(std::string_view predicate);

}  // namespace tavro
