/*
 * Loads a policy's version together with whom the policy binds, and guards it against change with
 * a digest over its text and its specification. Whoever acts on a loaded version calls
 * require_unchanged, which loads the same number again and compares the digests.
 */
#include "govern/records.h"

#include <fmt/format.h>

#include "base/crypto.h"

namespace tavro {

std::string PolicyVersion::label() const { return fmt::format("{}@{}", policy, number); }

Json PolicyVersion::spec_json() const { return parse_json(spec).value_or(nullptr); }

std::string PolicyVersion::hash() const { return policy_spec_hash(text, spec); }

// The \x01 between the two parts keeps their border in the digest: text "ab" with spec "c" hashes
// otherwise than "a" with "bc".
std::string policy_spec_hash(std::string_view text, std::string_view spec) {
    return hex(sha256(fmt::format("{}\x01{}", text, spec)));
}

PolicyVersion load_version(db::Connection& db, const std::string& policy, std::optional<std::int64_t> number) {
    // The left join keeps the policy's row when the version is missing, with a null text, so that
    // an unknown number and an unknown policy get different errors.
    for (auto& row : db.query(R"sql(
SELECT p.kind, p.principal, coalesce(?2, p.latest_version), v.text, v.spec, v.status, v.test_report
FROM _tavro_policies p LEFT JOIN _tavro_policy_versions v
    ON v.name=p.name AND v.version=coalesce(?2, p.latest_version)
WHERE p.name=?1 AND p.retired=0)sql",
                              policy, number)) {
        if (row.is_null(3)) throw Error(fmt::format("policy '{}' has no version {}", policy, row.integer(2)));
        return {.policy = policy,
                .principal = {policy_kind(row.view(0)).value_or(PolicyKind::team), row.text(1)},
                .number = row.integer(2),
                .text = row.text(3),
                .spec = row.text(4),
                .status = row.text(5),
                .test_report = row.maybe_text(6)};
    }
    throw Error(fmt::format("policy '{}' unknown. `policy_list` shows them.", policy));
}

void require_unchanged(db::Connection& writer, const PolicyVersion& version) {
    // The number is passed on, so a newer version of the policy does not count as a change.
    if (load_version(writer, version.policy, version.number).hash() != version.hash())
        throw Error("the policy changed since its test: test it again");
}

void clear_request(db::Connection& writer, const std::string& policy) {
    writer.run(
        "UPDATE _tavro_policies SET pending_action=NULL, pending_version=NULL, pending_hash=NULL, pending_at=NULL "
        "WHERE name=?",
        policy);
}

}  // namespace tavro
