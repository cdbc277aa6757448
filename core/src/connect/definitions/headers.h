#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

// Which HTTP headers a definition may name, and the User-Agent that the server adds.
namespace tavro {

// 1 to 60 ASCII letters, digits and "-".
bool is_header_name(std::string_view name);

// The rule of `client_headers`: at most 16 short texts under names that are not forbidden.
bool are_client_headers(const Json& headers);

// "Tavro/<version> (+<web site>)", for the requests that have no User-Agent of their own.
std::string product_user_agent();

}  // namespace tavro
