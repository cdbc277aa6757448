#include "outbox/payload.h"

#include "base/json_view.h"
#include "base/text.h"

namespace tavro {

namespace {

// Stored as {column: {old, new}}.
Json members_of(const ColumnChanges& changes) {
    Json members = Json::object();
    for (const auto& [column, value] : changes.before.items())
        members[column] = {{"old", value}, {"new", member(changes.after, column)}};
    return members;
}

ColumnChanges changes_in(const Json& members) {
    ColumnChanges changes;
    for (const auto& [column, change] : members.items()) {
        changes.before[column] = member(change, "old");
        changes.after[column] = member(change, "new");
    }
    return changes;
}

Json members_of(const OutboxPayload::Content& content) {
    Json members = {{"values", content.values}};
    if (!content.changes.before.empty()) members["changes"] = members_of(content.changes);
    return members;
}

OutboxPayload::Content content_in(JsonView members) {
    return {.values = members.object("values"), .changes = changes_in(members.object("changes"))};
}

RecordVersion version_in(JsonView members) { return {members.json("source_updated_at"), members.json("hash")}; }

}  // namespace

RecordVersion RecordVersion::of(const Json& row) {
    return {member(row, "_source_updated_at"), member(row, "_source_hash")};
}

Json RecordVersion::columns() const { return {{"_source_hash", hash}, {"_source_updated_at", source_updated_at}}; }

Json RecordVersion::json() const { return {{"source_updated_at", source_updated_at}, {"hash", hash}}; }

void OutboxPayload::Content::set_value(const std::string& column, const Json& value) {
    if (value.is_null())
        values.erase(column);
    else
        values[column] = value;
}

void OutboxPayload::defer(const std::string& column) {
    if (!contains(deferred, column)) deferred.push_back(column);
}

void OutboxPayload::keep_try() {
    if (!tried) tried = latest;
}

void OutboxPayload::forget_try() {
    tried.reset();
    deferred.clear();
}

void OutboxPayload::await_record() {
    awaits_record = true;
    base.source_updated_at = nullptr;
    latest.values = Json::object();
    for (const auto& [column, value] : latest.changes.after.items()) latest.set_value(column, value);
    if (theirs) theirs.emplace();
}

std::string OutboxPayload::text() const {
    Json members = members_of(latest);
    if (provider_id) members["provider_id"] = *provider_id;
    if (base != RecordVersion()) members["base"] = base.json();
    if (awaits_record) members["awaits_record"] = true;
    if (tried) members["tried"] = members_of(*tried);
    if (!deferred.empty()) members["deferred"] = deferred;
    if (!superseded.empty()) members["superseded"] = superseded;
    if (!blind.empty()) members["blind"] = blind;
    if (may_have_acted) members["may_have_acted"] = true;
    if (answered)
        members["answered"] = {
            {"provider_id", answered->provider_id}, {"values", answered->values}, {"looks", answered->looks}};
    if (theirs) {
        members["provider"] = theirs->values;
        members["provider_base"] = theirs->version.json();
        if (!theirs->deletion.empty()) members["provider_deletion"] = theirs->deletion;
    }
    return json_text(members);
}

OutboxPayload parse_payload(std::string_view text) {
    const auto stored = parse_json(text).value_or(nullptr);
    const JsonView members = stored;
    OutboxPayload payload = {.latest = content_in(members),
                             .deferred = members.texts("deferred"),
                             .superseded = members.object("superseded"),
                             .blind = members.texts("blind"),
                             .may_have_acted = members.flag("may_have_acted"),
                             .provider_id = members.maybe_text("provider_id"),
                             .base = version_in(members["base"]),
                             .awaits_record = members.flag("awaits_record")};
    if (members.has("tried")) payload.tried = content_in(members["tried"]);
    if (const auto answer = members["answered"]; members.has("answered"))
        payload.answered = {.provider_id = answer.text("provider_id"),
                            .values = answer.object("values"),
                            .looks = answer.count("looks")};
    if (members.has("provider"))
        payload.theirs = {.values = members.object("provider"),
                          .version = version_in(members["provider_base"]),
                          .deletion = members.object("provider_deletion")};
    return payload;
}

}  // namespace tavro
