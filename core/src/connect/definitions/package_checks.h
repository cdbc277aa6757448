#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json.h"
#include "net/public_address.h"

// The package fields of a connector: what a person must know before installing it. Each check gives the normal form of
// a field, null for one that is absent, null or blank, and refuses with a sentence that begins with the field's label.
namespace tavro {

// Its text names the whole way to the field.
class FieldRefused : public Error {
  public:
    using Error::Error;
};

// Adds a member in the form in which it is stored, unless that is null.
void keep_member(Json& stored, const char* name, Json value);

// The trimmed text; absent when nothing is left.
std::optional<std::string> check_plain_text(const Json& value, std::string_view label, std::size_t most_characters);
// The address as written. Nothing is ever sent to it, so its host is not looked up.
std::optional<std::string> check_https_url(const Json& value, std::string_view label, net::LocalAddresses local);

using Semver = std::array<std::uint64_t, 3>;  // major, minor, patch
std::optional<Semver> parse_semver(std::string_view text);

// Where the way of reading or writing was learned, and what the account needs for it.
Json check_source(const Json& value, std::string_view label, net::LocalAddresses local);
Json check_access(const Json& value, std::string_view label, net::LocalAddresses local);
Json check_auth_methods(const Json& value, net::LocalAddresses local);
// Those of a stream.
Json check_parameters(const Json& value, std::string_view label, net::LocalAddresses local);
Json check_lane(const Json& value, std::string_view label);
// Those of the connector.
Json check_semver(const Json& value);
Json check_service(const Json& value, net::LocalAddresses local);
Json check_categories(const Json& value);
Json check_languages(const Json& value);
Json check_personal_data(const Json& value);
Json check_origin(const Json& value);

}  // namespace tavro
