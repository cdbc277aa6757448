#pragma once

#include <string_view>

namespace tavro {

// What the names of credentials contain, in any capitals: those of headers, of JSON members, of the fields of a form
// and of variables alike. A part of a pattern for RE2; it captures nothing.
inline constexpr std::string_view kCredentialNames =
    "(?i:token|secret|passw(?:or)?d?|jwt|bearer|csrf|xsrf|session|cookie|authorization|(?:api|access)[_-]?key)";

// Whether what has this name is a credential.
bool names_credential(std::string_view name);

}  // namespace tavro
