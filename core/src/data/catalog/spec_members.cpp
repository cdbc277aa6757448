#include "catalog/spec_members.h"

#include <algorithm>
#include <limits>

#include "base/json_view.h"

namespace tavro {

namespace {

void read_members(const SpecSource& object, void* part) {
    if (!object.value.is_object()) return;
    for (const auto& [name, value] : object.value.items())
        if (const auto* member = object.inner->find(name); member && member->read && !value.is_null())
            member->read({object.definition, value, member->inner}, part);
}

std::optional<std::int64_t> whole_number(const Json& value) {
    if (!value.is_number_integer()) return std::nullopt;
    if (value.is_number_unsigned() && value.get<std::uint64_t>() > std::numeric_limits<std::int64_t>::max())
        return std::nullopt;
    return value.get<std::int64_t>();
}

// A value of another kind leaves what is there.
void take(const SpecSource& from, std::string& text) {
    if (from.value.is_string()) text = from.value.get<std::string>();
}
void take(const SpecSource& from, std::optional<std::string>& text) {
    if (from.value.is_string()) text = from.value.get<std::string>();
}
void take(const SpecSource& from, bool& flag) {
    if (from.value.is_boolean()) flag = from.value.get<bool>();
}
void take(const SpecSource& from, std::optional<bool>& flag) {
    if (from.value.is_boolean()) flag = from.value.get<bool>();
}
void take(const SpecSource& from, std::optional<std::int64_t>& number) { number = whole_number(from.value); }
void take(const SpecSource& from, std::int64_t& count) {
    count = std::max<std::int64_t>(whole_number(from.value).value_or(count), 0);
}
void take(const SpecSource& from, std::vector<std::string>& texts) {
    if (!from.value.is_array()) return;
    for (const auto& item : from.value)
        if (item.is_string()) texts.push_back(item.get<std::string>());
}
void take(const SpecSource& from, std::optional<std::vector<std::string>>& texts) {
    if (from.value.is_array()) take(from, texts.emplace());
}
void take(const SpecSource& from, std::vector<std::int64_t>& numbers) {
    if (!from.value.is_array()) return;
    for (const auto& item : from.value)
        if (const auto number = whole_number(item)) numbers.push_back(*number);
}
void take(const SpecSource& from, std::map<std::string, std::string, std::less<>>& texts) {
    if (!from.value.is_object()) return;
    for (const auto& [name, value] : from.value.items())
        if (value.is_string()) texts.emplace(name, value.get<std::string>());
}
void take(const SpecSource& from, StoredPart& part) { part = from.definition.at(from.value); }

template <typename Part>
void take(const SpecSource& from, Part& part) {
    if constexpr (requires { part.json; }) part.json = from.definition.at(from.value);
    read_members(from, &part);
}
template <typename Part>
void take(const SpecSource& from, std::optional<Part>& part) {
    take(from, part.emplace());
}
template <typename Part>
void take(const SpecSource& from, std::vector<Part>& parts) {
    if (!from.value.is_array()) return;
    parts.reserve(from.value.size());
    for (const auto& item : from.value) take({from.definition, item, from.inner}, parts.emplace_back());
}

template <typename Part, typename Field>
Part part_of(Field Part::*);

// Reads a member into this field of its part.
template <auto field>
void into(const SpecSource& from, void* part) {
    take(from, static_cast<decltype(part_of(field))*>(part)->*field);
}

template <auto field>
void object_into(const SpecSource& from, void* part) {
    if (from.value.is_object()) into<field>(from, part);
}

void into_mapping(const SpecSource& from, void* part) {
    auto& stream = *static_cast<StreamSpec*>(part);
    if (!from.value.is_object()) return;
    stream.paths = from.definition.at(from.value);
    for (const auto& [column, path] : from.value.items()) stream.mapping.push_back(column);
}

// The `first` ones stand there even when they are missing, in an order that is part of the approvals' hashes.
Json approved_of(const SpecLevel& level, const Json& object, std::initializer_list<const char*> first) {
    Json approved;
    for (const auto* name : first) approved[name] = member(object, name);
    if (!object.is_object()) return approved;
    for (const auto& [name, value] : object.items()) {
        const auto* known = level.find(name);
        if (!value.is_null() && !approved.contains(name) && (!known || known->approved)) approved[name] = value;
    }
    return approved;
}

// In place of `approved`.
constexpr bool kNotSent = false;

constexpr SpecMember kSource[] = {{"kind"}, {"docs_url"}, {"endpoint"},   {"docs_version"}, {"openapi"},
                                  {"page"}, {"request"},  {"learned_in"}, {"calls"}};
constexpr SpecLevel kSourceLevel{kSource};

constexpr SpecMember kPlan[] = {{"name"}, {"docs_url"}};
constexpr SpecLevel kPlanLevel{kPlan};
constexpr SpecMember kAccess[] = {{"scopes"}, {"plan", nullptr, &kPlanLevel}, {"role"}};
constexpr SpecLevel kAccessLevel{kAccess};

constexpr SpecMember kMethod[] = {{"kind"}, {"label"}, {"how_to_get_url"}, {"scopes"}};
constexpr SpecLevel kMethodLevel{.members = kMethod, .in_list = true};

constexpr SpecMember kAuth[] = {
    {"kind", into<&AuthSpec::kind>},
    {"name"},  // for `header` and `param`, never stored
    {"secret", into<&AuthSpec::secret>},
    {"header", into<&AuthSpec::header>},
    {"param", into<&AuthSpec::param>},
    {"login_url", into<&AuthSpec::login_url>},
    {"body", object_into<&AuthSpec::body>},
    {"token_path", into<&AuthSpec::token_path>},
    {"user_secret", into<&AuthSpec::user_secret>},
    {"password_secret", into<&AuthSpec::password_secret>},
    {"form", into<&AuthSpec::form>},
    {"login_headers", object_into<&AuthSpec::login_headers>},
    {"prefix", into<&AuthSpec::prefix>},
    {"grant", into<&AuthSpec::grant>},
    {"token_url", into<&AuthSpec::token_url>},
    {"authorize_url", into<&AuthSpec::authorize_url>},
    {"scopes", into<&AuthSpec::scopes>},
    {"client_id_secret", into<&AuthSpec::client_id_secret>},
    {"client_secret_secret", into<&AuthSpec::client_secret_secret>},
    {"cookies_secret", into<&AuthSpec::cookies_secret>},
    {"headers_secret", into<&AuthSpec::headers_secret>},
    {"source", nullptr, &kSourceLevel},
    {"methods", nullptr, &kMethodLevel},
};

constexpr SpecMember kAuthCheck[] = {
    {"path", into<&AuthCheckSpec::path>},
    {"query", object_into<&AuthCheckSpec::query>},
    {"ok_status", into<&AuthCheckSpec::ok_status>},
    {"account_path", into<&AuthCheckSpec::account_path>},
    {"source", into<&AuthCheckSpec::source>, &kSourceLevel},
    {"access", into<&AuthCheckSpec::access>, &kAccessLevel},
};
constexpr SpecLevel kAuthCheckLevel{kAuthCheck};

constexpr SpecMember kIdempotency[] = {{"header", into<&WriteSpec::Idempotency::header>}, {"field"}, {"lookup"}};
constexpr SpecLevel kIdempotencyLevel{kIdempotency};

constexpr SpecMember kWrite[] = {
    {"create", into<&WriteSpec::create>},
    {"update", into<&WriteSpec::update>},
    {"fetch", into<&WriteSpec::fetch>},
    {"idempotency", into<&WriteSpec::idempotency>, &kIdempotencyLevel},
    {"mapping", object_into<&WriteSpec::mapping>},
    {"columns", into<&WriteSpec::columns>},
    {"rate_per_minute", into<&WriteSpec::rate_per_minute>},
    {"source", into<&WriteSpec::source>, &kSourceLevel},
    {"access", into<&WriteSpec::access>, &kAccessLevel},
};

constexpr SpecMember kIncremental[] = {{"cursor_field", into<&StreamSpec::Incremental::cursor_field>}};
constexpr SpecLevel kIncrementalLevel{kIncremental};
constexpr SpecMember kSchedule[] = {{"every_minutes", into<&StreamSpec::Schedule::every_minutes>}};
constexpr SpecLevel kScheduleLevel{kSchedule};
constexpr SpecMember kBatching[] = {{"strategy", into<&StreamSpec::Batching::strategy>}, {"page_size"}, {"why"}};
constexpr SpecLevel kBatchingLevel{kBatching};

constexpr SpecMember kParameter[] = {{"type"}, {"description"}, {"required"}};
constexpr SpecLevel kParameterLevel{kParameter};
constexpr SpecLevel kParametersLevel{{}, &kParameterLevel};

// A write handler sees nothing of the members that say how records are read, and those that describe send nothing.
constexpr SpecMember kStream[] = {
    {"name", into<&StreamSpec::name>, nullptr, kNotSent},
    {"code", into<&StreamSpec::code>, nullptr, kNotSent},
    {"target_table", into<&StreamSpec::target_table>},
    {"mapping", into_mapping},
    {"key_columns", into<&StreamSpec::key_columns>},
    {"types", into<&StreamSpec::types>},
    {"created_at", into<&StreamSpec::created_at>},
    {"updated_at", into<&StreamSpec::updated_at>},
    {"deleted_flag", into<&StreamSpec::deleted_flag>},
    {"raw", into<&StreamSpec::raw>, nullptr, kNotSent},
    {"connection_in_key", into<&StreamSpec::connection_in_key>, nullptr, kNotSent},
    {"incremental", into<&StreamSpec::incremental>, &kIncrementalLevel, kNotSent},
    {"max_pages", into<&StreamSpec::max_pages>, nullptr, kNotSent},
    {"schedule", into<&StreamSpec::schedule>, &kScheduleLevel, kNotSent},
    {"batching", into<&StreamSpec::batching>, &kBatchingLevel, kNotSent},
    {"write", into<&StreamSpec::write>, &kWriteMembers},
    {"transform", into<&StreamSpec::transform>, nullptr, kNotSent},
    {"source", into<&StreamSpec::source>, &kSourceLevel, kNotSent},
    {"access", into<&StreamSpec::access>, &kAccessLevel, kNotSent},
    {"description", into<&StreamSpec::description>, nullptr, kNotSent},
    {"params", nullptr, &kParametersLevel, kNotSent},
    {"lane", into<&StreamSpec::lane>, nullptr, kNotSent},
};

constexpr SpecMember kSecret[] = {
    {"name", into<&SecretSpec::name>}, {"label", into<&SecretSpec::label>}, {"help", into<&SecretSpec::help>}};
constexpr SpecLevel kSecretLevel{.members = kSecret, .in_list = true};
constexpr SpecMember kRateLimit[] = {{"per_minute", into<&ConnectorSpec::RateLimit::per_minute>}};
constexpr SpecLevel kRateLimitLevel{kRateLimit};
constexpr SpecMember kService[] = {{"name"}, {"homepage"}, {"domain"}};
constexpr SpecLevel kServiceLevel{kService};
constexpr SpecMember kWebhook[] = {{"name", into<&ConnectorSpec::Webhook::name>}};
constexpr SpecLevel kWebhookLevel{.members = kWebhook, .in_list = true};

constexpr SpecMember kConnector[] = {
    {"name", into<&ConnectorSpec::name>, nullptr, kNotSent},
    {"base_url", into<&ConnectorSpec::base_url>},
    {"mcp_url", into<&ConnectorSpec::mcp_url>, nullptr, kNotSent},  // nothing is written to an MCP server
    {"kind", nullptr, nullptr, kNotSent},
    {"docs_url", into<&ConnectorSpec::docs_url>, nullptr, kNotSent},
    {"secrets", into<&ConnectorSpec::secrets>, &kSecretLevel, kNotSent},
    {"streams", into<&ConnectorSpec::streams>, &kStreamMembers, kNotSent},
    {"auth", into<&ConnectorSpec::auth>, &kAuthMembers},
    {"auth_check", into<&ConnectorSpec::auth_check>, &kAuthCheckLevel, kNotSent},
    {"client_headers", object_into<&ConnectorSpec::client_headers>},
    {"rate_limit", into<&ConnectorSpec::rate_limit>, &kRateLimitLevel, kNotSent},
    {"title", into<&ConnectorSpec::title>, nullptr, kNotSent},
    {"description", into<&ConnectorSpec::description>, nullptr, kNotSent},
    {"changes", nullptr, nullptr, kNotSent},
    {"semver", into<&ConnectorSpec::semver>, nullptr, kNotSent},
    {"service", into<&ConnectorSpec::service>, &kServiceLevel, kNotSent},
    {"icon", nullptr, nullptr, kNotSent},
    {"terms_url", nullptr, nullptr, kNotSent},
    {"categories", nullptr, nullptr, kNotSent},
    {"languages", nullptr, nullptr, kNotSent},
    {"personal_data", into<&ConnectorSpec::personal_data>, nullptr, kNotSent},
    // Tavro writes this one, so nobody is told that they meant a member of it.
    {"origin", object_into<&ConnectorSpec::origin>, nullptr, kNotSent},
    {"webhooks", into<&ConnectorSpec::webhooks>, &kWebhookLevel, kNotSent, true},
};

}  // namespace

constexpr SpecLevel kAuthMembers{kAuth};
constexpr SpecLevel kWriteMembers{kWrite};
constexpr SpecLevel kStreamMembers{.members = kStream, .in_list = true};
constexpr SpecLevel kConnectorMembers{kConnector};

const SpecMember* SpecLevel::find(std::string_view name) const {
    const auto found = std::ranges::find(members, name, &SpecMember::name);
    return found == members.end() ? nullptr : &*found;
}

const Json& StoredPart::operator*() const {
    static const Json none = nullptr;
    return value_ ? *value_ : none;
}

Json with_streams(const ConnectorSpec& spec, const std::vector<StreamSpec>& streams) {
    Json definition = *spec.json;
    auto& entries = definition["streams"] = Json::array();
    for (const auto& stream : streams) entries.push_back(*stream.json);
    return definition;
}

Json approved_members(const ConnectorSpec& spec) {
    return approved_of(kConnectorMembers, *spec.json, {"base_url", "auth", "client_headers"});
}

// The columns of the provider's own markers count because nobody writes them, unless `write` lists its columns.
Json approved_members(const StreamSpec& stream) {
    return approved_of(
        kStreamMembers, *stream.json,
        {"write", "mapping", "key_columns", "types", "target_table", "created_at", "updated_at", "deleted_flag"});
}

StreamSpec read_stream(std::string_view connector, Json stored) {
    const StoredPart entry(std::move(stored));
    StreamSpec stream{.connector = std::string(connector)};
    take({entry, *entry, &kStreamMembers}, stream);
    return stream;
}

ConnectorSpec::ConnectorSpec(std::string_view connector, Json stored) : json(std::move(stored)) {
    read_members({json, *json, &kConnectorMembers}, this);
    for (auto& stream : streams) stream.connector = connector;
}

}  // namespace tavro
