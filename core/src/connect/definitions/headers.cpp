/*
 * Decides which headers a definition may carry and builds the product's User-Agent. A header must
 * pass on its name and on its value, and one that fails refuses the whole set.
 */
#include "definitions/headers.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/credential_names.h"
#include "base/text.h"
#include "base/vendor.h"
#include "base/version.h"

namespace tavro {

namespace {

// These must be written in lower case, since the name is lowered before it is compared.
constexpr std::string_view kServersOwnNames[] = {"host", "connection", "content-type", "content-length",
                                                 "transfer-encoding"};

// Headers that the server sets itself, and whatever looks like a credential. The name's case does not count.
bool is_forbidden_header(std::string_view header) {
    const auto name = ascii_lower(header);
    // "auth" counts anywhere in the name, so `X-Author` is refused as well.
    return std::ranges::count(kServersOwnNames, name) > 0 || is_credential_header(name) ||
           name.find("auth") != name.npos;
}

bool is_client_header(const std::string& name, const Json& value) {
    // The limit of 40 is tighter than the 60 that is_header_name allows.
    if (name.size() > 40 || !is_header_name(name) || is_forbidden_header(name) || !value.is_string()) return false;
    const auto text = value.text();
    // A line break would end the header and begin another. The 400 are bytes, not characters.
    return !text.empty() && text.size() <= 400 && text.find_first_of("\r\n") == text.npos;
}

}  // namespace

bool is_header_name(std::string_view name) { return !name.empty() && name.size() <= 60 && only_alnum_or(name, "-"); }

bool are_client_headers(const Json& headers) {
    if (!headers.is_object() || headers.size() > 16) return false;
    for (const auto& [name, value] : headers.items())
        if (!is_client_header(name, value)) return false;
    return true;
}

std::string product_user_agent() { return fmt::format("Tavro/{} (+{})", kVersion, vendor::kWebSite); }

}  // namespace tavro
