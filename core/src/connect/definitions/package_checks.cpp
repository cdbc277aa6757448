#include "definitions/package_checks.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <vector>

#include "base/ascii.h"
#include "base/json_view.h"
#include "base/text.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"

namespace tavro {

namespace {

using MaybeText = std::optional<std::string>;

const std::vector<std::string> kMethods = {"GET", "POST", "PUT", "PATCH", "DELETE"};
const std::vector<std::string> kParameterTypes = {"string", "integer", "number", "boolean"};
const std::vector<std::string> kCategories = {"crm",       "sales",  "finance",      "hr",   "support",
                                              "marketing", "social", "productivity", "other"};

[[noreturn]] void refuse(std::string_view label, std::string_view rule) {
    throw FieldRefused(fmt::format("{}: {}", label, rule));
}

// One object of the package fields, with the label that its refusals carry.
struct Fields {
    JsonView given;
    std::string label;
    net::LocalAddresses local;

    std::string label_of(std::string_view key) const { return fmt::format("{}.{}", label, key); }
    Fields operator[](std::string_view key) const { return {given[key], label_of(key), local}; }
    bool absent() const { return given.json().is_null(); }

    MaybeText text(std::string_view key, std::size_t most) const {
        return check_plain_text(given.json(key), label_of(key), most);
    }
    MaybeText address(std::string_view key) const { return check_https_url(given.json(key), label_of(key), local); }
};

template <typename Rule>
bool is_text_list(const Json& value, std::size_t most, Rule&& rule) {
    const auto texts = text_list(value);
    return texts && texts->size() <= most && std::ranges::all_of(*texts, rule);
}

// The line feed is allowed. U+0080 to U+009F are the bytes C2 80 to C2 9F.
bool has_control_character(std::string_view text) {
    unsigned char before = 0;
    for (const unsigned char byte : text) {
        if ((byte < 0x20 && byte != '\n') || byte == 0x7f || (before == 0xc2 && byte <= 0x9f)) return true;
        before = byte;
    }
    return false;
}

MaybeText check_endpoint(const Fields& source, std::string_view key) {
    const auto text = source.text(key, 300);
    const auto begins = [&](const std::string& method) { return text->starts_with(method + " /"); };
    if (text && std::ranges::none_of(kMethods, begins))
        refuse(source.label_of(key), "'METHOD /path' as the documentation writes it (GET /v3/contacts)");
    return text;
}

Json api_docs_source(const Fields& source) {
    const auto docs = source.address("docs_url");
    if (!docs)
        refuse(source.label_of("docs_url"), "the reference page of this endpoint in the official API documentation");
    Json stored = {{"kind", "api_docs"}, {"docs_url", *docs}};
    keep_member(stored, "endpoint", or_null(check_endpoint(source, "endpoint")));
    keep_member(stored, "docs_version", or_null(source.text("docs_version", 60)));
    keep_member(stored, "openapi", or_null(source.address("openapi")));
    return stored;
}

bool is_personal_segment(std::string_view segment) {
    return segment.find('@') != segment.npos ||
           (segment.size() >= 6 && segment.find_first_not_of("0123456789") == segment.npos);
}

std::string check_learned_page(const Fields& source) {
    const auto label = source.label_of("page");
    const auto page = source.address("page");
    if (!page) refuse(label, "the page where the person did the action (https, origin and path)");
    if (page->find_first_of("?#") != page->npos)
        refuse(label, "origin and path only, no query or fragment (they may carry a person's value)");
    if (std::ranges::any_of(split(net::Url::parse(*page)->path(), '/'), is_personal_segment)) {
        refuse(label,
               "the path looks like it carries a person's value (an e-mail or a long number): use the page's general "
               "path");
    }
    return *page;
}

Json learned_site_source(const Fields& source) {
    Json stored = {{"kind", "learned_site"}};
    stored["page"] = check_learned_page(source);
    keep_member(stored, "request", or_null(check_endpoint(source, "request")));
    keep_member(stored, "learned_in", or_null(source.text("learned_in", 80)));
    if (source.given.json("calls").is_array()) {
        auto& calls = stored["calls"] = Json::array();
        for (const auto& call : source.given.list("calls"))
            if (calls.size() < 20 && call.is_number_unsigned()) calls.push_back(call);
    }
    return stored;
}

Json source_of(const Fields& source) {
    const auto kind = source.given.text("kind");
    if (kind == "api_docs") return api_docs_source(source);
    if (kind == "learned_site") return learned_site_source(source);
    refuse(source.label_of("kind"),
           "api_docs (an API: docs_url of the endpoint, endpoint 'METHOD /path', docs_version) | learned_site (a site "
           "learned with site_learn_*: page, request, learned_in)");
}

Json check_scopes(const Fields& scopes) {
    if (scopes.absent()) return Json::array();
    if (!is_text_list(scopes.given.json(), 30, [](const auto& scope) { return !scope.empty() && scope.size() <= 120; }))
        refuse(scopes.label, "a list of scope names (30 at most)");
    return scopes.given.json();
}

Json check_plan(const Fields& plan) {
    if (plan.absent()) return nullptr;
    const auto name = plan.text("name", 80);
    if (!name) refuse(plan.label, "{name: 'Sales Navigator', docs_url: 'https://…'}");
    const auto docs = plan.address("docs_url");
    return {{"name", *name}, {"docs_url", or_null(docs)}};
}

Json access_of(const Fields& access) {
    if (!access.given.json().is_object())
        refuse(access.label, "{scopes?: [..], plan?: {name, docs_url}, role?: 'admin'} ({} = nothing special)");
    Json stored;
    stored["scopes"] = check_scopes(access["scopes"]);
    stored["plan"] = check_plan(access["plan"]);
    stored["role"] = or_null(access.text("role", 40));
    return stored;
}

Json check_method(const Fields& method) {
    Json stored;
    stored["kind"] = or_null(method.text("kind", 30));
    stored["label"] = or_null(method.text("label", 80));
    stored["how_to_get_url"] = or_null(method.address("how_to_get_url"));
    stored["scopes"] = check_scopes(method["scopes"]);
    return stored;
}

Json check_parameter(const Fields& parameter, const std::string& name) {
    if (!is_connector_name(name)) refuse(parameter.label, "a-z0-9_");
    const auto type = parameter.given.maybe_text("type").value_or("string");
    if (!contains(kParameterTypes, type)) refuse(parameter.label_of("type"), join(kParameterTypes, " | "));
    const auto description = parameter.text("description", 240).value_or("");
    return {{"type", type}, {"description", description}, {"required", parameter.given.flag("required")}};
}

bool is_category(const std::string& word) { return contains(kCategories, word); }

bool is_language(const std::string& code) { return code.size() == 2 && std::ranges::all_of(code, is_lower); }

}  // namespace

void keep_member(Json& stored, const char* name, Json value) {
    if (!value.is_null()) stored[name] = std::move(value);
}

MaybeText check_plain_text(const Json& value, std::string_view label, std::size_t most_characters) {
    if (value.is_null()) return std::nullopt;
    if (!value.is_string()) refuse(label, "text expected");
    const auto text = trim(value.text());
    if (text.empty()) return std::nullopt;
    if (char_count(text) > most_characters || has_control_character(text))
        refuse(label, fmt::format("plain text, {} characters at most", most_characters));
    return std::string(text);
}

MaybeText check_https_url(const Json& value, std::string_view label, net::LocalAddresses local) {
    const auto text = check_plain_text(value, label, 500);
    if (text && !net::parse_secure_address(*text, local)) refuse(label, "an https address");
    return text;
}

std::optional<Semver> parse_semver(std::string_view text) {
    const auto parts = split(trim(text), '.');
    Semver version{};
    if (parts.size() != version.size()) return std::nullopt;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto* last = parts[i].data() + parts[i].size();
        const auto [end, error] = std::from_chars(parts[i].data() + parts[i].starts_with('+'), last, version[i]);
        if (error != std::errc() || end != last) return std::nullopt;
    }
    return version;
}

Json check_source(const Json& value, std::string_view label, net::LocalAddresses local) {
    return value.is_null() ? Json() : source_of({value, std::string(label), local});
}

Json check_access(const Json& value, std::string_view label, net::LocalAddresses local) {
    return value.is_null() ? Json() : access_of({value, std::string(label), local});
}

Json check_auth_methods(const Json& value, net::LocalAddresses local) {
    if (value.is_null()) return nullptr;
    if (!value.is_array() || value.size() > 8) refuse("auth.methods", "up to 8 {kind, label, how_to_get_url, scopes}");
    Json methods = Json::array();
    for (const auto& method : value)
        methods.push_back(check_method({method, fmt::format("auth.methods[{}]", methods.size()), local}));
    return methods;
}

Json check_parameters(const Json& value, std::string_view label, net::LocalAddresses local) {
    if (value.is_null()) return nullptr;
    const Fields parameters{value, std::string(label), local};
    if (!value.is_object() || value.size() > 10)
        refuse(label, "{name: {type: string|integer|number|boolean, description}}, 10 at most");
    Json stored = Json::object();
    for (const auto& [name, parameter] : value.items()) stored[name] = check_parameter(parameters[name], name);
    return stored;
}

Json check_lane(const Json& value, std::string_view label) {
    const auto lane = text_or_empty(value);
    if (!value.is_string() || lane == "page") return value.is_string() ? value : Json();
    refuse(fmt::format("{} '{}'", label, lane),
           R"(only "page" (the code runs inside a tab of the site; write it as async function run(ctx)), or leave )"
           "it out");
}

Json check_semver(const Json& value) {
    const auto semver = check_plain_text(value, "semver", 20);
    if (semver && !parse_semver(*semver)) refuse("semver", "MAJOR.MINOR.PATCH (1.2.0)");
    return or_null(semver);
}

Json check_service(const Json& value, net::LocalAddresses local) {
    if (value.is_null()) return nullptr;
    const Fields service{value, "service", local};
    const auto name = service.text("name", 80);
    if (!name) refuse(service.label, "{name, homepage (https), domain?} of the tool or site");
    Json stored = {{"name", *name}};
    stored["homepage"] = or_null(service.address("homepage"));
    stored["domain"] = or_null(service.text("domain", 120));
    return stored;
}

Json check_categories(const Json& value) {
    if (!value.is_null() && !is_text_list(value, 3, is_category))
        refuse("categories", "up to 3 of " + join(kCategories, ", "));
    return value;
}

Json check_languages(const Json& value) {
    if (!value.is_null() && !is_text_list(value, 8, is_language))
        refuse("languages", "up to 8 two-letter codes (en, fr)");
    return value;
}

Json check_personal_data(const Json& value) {
    if (!value.is_null() && !value.is_boolean())
        refuse("personal_data", "true when the connector reads names, e-mails, phones or other personal data");
    return value;
}

Json check_origin(const Json& value) {
    if (!value.is_object()) return nullptr;
    Json stored;
    for (const auto* key : {"site", "author", "version", "sha256"}) stored[key] = member(value, key);
    return stored;
}

}  // namespace tavro
