#pragma once

#include <string>
#include <string_view>

namespace tavro {

// What the names of credentials contain, in any capitals: those of the members of JSON, of the fields of a form and of
// the parameters of an address. A part of a pattern for RE2; it captures nothing.
inline constexpr std::string_view kCredentialNames =
    "(?i:token|secret|passw(?:or)?d?|jwt|bearer|csrf|xsrf|(?:api|access)[_-]?key)";

// The same for headers, and for code, which names headers too. Elsewhere a session may well be one of a conference.
std::string credential_headers();

// Whether a header of this name carries a credential.
bool is_credential_header(std::string_view name);

}  // namespace tavro
