#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json_view.h"
#include "net/public_address.h"

// The package fields of a definition: what a person must know before installing it. Each function adds those of one
// object to its stored form, without those that are absent, null or blank, and refuses with a sentence that begins with
// the whole way to the field.
namespace tavro {

void keep_connector_fields(Json& stored, JsonView spec, net::LocalAddresses local);
// The address of a page, under this name. Nothing is ever sent to it, so its host is not looked up.
void keep_page(Json& stored, JsonView spec, const char* name, net::LocalAddresses local);
void keep_auth_fields(Json& stored, JsonView auth, net::LocalAddresses local);
void keep_stream_fields(Json& stored, JsonView stream, const std::string& label, net::LocalAddresses local);
// Where a way of reading or writing was learned, and what the account needs for it.
void keep_origin_fields(Json& stored, JsonView part, const std::string& label, net::LocalAddresses local);

// Adds a member in the form in which it is stored, unless that is null.
void keep_member(Json& stored, const char* name, Json value);

using Semver = std::array<std::uint64_t, 3>;  // major, minor, patch
std::optional<Semver> parse_semver(std::string_view text);

}  // namespace tavro
