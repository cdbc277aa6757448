#pragma once

#include <string>
#include <string_view>

namespace tavro {

// The SQL that people write into a policy: a scope's SELECT or a table's row condition. Gives it with "$person.email"
// as the call tavro_person_email() and "$team" as the team's name; inside quotes the name is plain content. Refuses
// comments, a second statement, unclosed quotes and brackets, and parentheses that would end the expression around it.
std::string check_predicate(std::string_view text, std::string_view team);

}  // namespace tavro
