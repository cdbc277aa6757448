#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "db/connection.h"
#include "policy/spec.h"

// A policy is a named series of versions, each a rule in plain words with its specification. A version is "draft",
// "tested", "pending" (a person is asked), "active", "superseded" or "retired"; only the latest may be one of the first
// three.
namespace tavro {

// Whom a policy binds: a team, or everybody who comes through an agent client.
struct Principal {
    PolicyKind kind = PolicyKind::team;
    std::string name;
};

struct PolicyVersion {
    std::string policy;
    Principal principal;
    std::int64_t number = 0;
    std::string text;
    std::string spec;  // JSON as it is stored
    std::string status;
    std::optional<std::string> test_report;

    // "<policy>@<number>"
    std::string label() const;
    Json spec_json() const;  // null when it is damaged
    // Binds a test and an approval to this text and this specification.
    std::string hash() const;
};

std::string policy_spec_hash(std::string_view text, std::string_view spec);

// The latest version when no number is given. A retired policy is unknown.
PolicyVersion load_version(db::Connection& db, const std::string& policy,
                           std::optional<std::int64_t> number = std::nullopt);

// Refuses when the stored text or specification has changed since the version was loaded. Call it in the transaction
// that acts on the version.
void require_unchanged(db::Connection& writer, const PolicyVersion& version);

// Takes back what a person was asked about this policy; the link of the request is void from then on.
void clear_request(db::Connection& writer, const std::string& policy);

}  // namespace tavro
