#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json_view.h"
#include "net/public_address.h"

// The package fields of a connector: what a person must know before installing it. Each check reads the fields as they
// were given, writes their normal form into `stored`, and refuses with a sentence that begins with the field's label. A
// field that is absent, null or blank is not stored.
namespace tavro {

// The trimmed text; absent when nothing is left.
std::optional<std::string> check_plain_text(const Json& value, std::string_view label, std::size_t most_characters);
// The address as written. Nothing is ever sent to it, so its host is not looked up.
std::optional<std::string> check_https_url(const Json& value, std::string_view label, net::LocalAddresses local);

using Semver = std::array<std::uint64_t, 3>;  // major, minor, patch
std::optional<Semver> parse_semver(std::string_view text);

// `source` and `access` of a stream, a write handler or the sign-in check.
void check_source_access(JsonView part, Json& stored, std::string_view label, net::LocalAddresses local);
// `source` and `methods` of `auth`.
void check_auth_methods(JsonView auth, Json& stored, net::LocalAddresses local);
// The stored stream holds its `write` already.
void check_stream_docs(JsonView stream, Json& stored, std::string_view name, net::LocalAddresses local);
// The fields at the top of the specification.
void check_package_meta(JsonView spec, Json& stored, net::LocalAddresses local);

}  // namespace tavro
