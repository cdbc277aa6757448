/*
 * Checks the descriptive fields of a connector, its streams and its `auth`, and builds the form in
 * which they are stored. The keep_* functions are the entry points: each wraps the given JSON in a
 * Fields, which carries the label for refusals and the address rule down to nested objects, and
 * writes what passed into `stored`. A refusal throws at the first bad field, so `stored` may by
 * then hold the members checked before it.
 */
#include "definitions/package_checks.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <functional>
#include <vector>

#include "base/ascii.h"
#include "base/error.h"
#include "base/text.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"

namespace tavro {

namespace {

const std::vector<std::string> kMethods = {"GET", "POST", "PUT", "PATCH", "DELETE"};
const std::vector<std::string> kParameterTypes = {"string", "integer", "number", "boolean"};
const std::vector<std::string> kCategories = {"crm",       "sales",  "finance",      "hr",   "support",
                                              "marketing", "social", "productivity", "other"};

[[noreturn]] void refuse(std::string_view label, std::string_view rule) {
    throw Error(fmt::format("{}: {}", label, rule));
}

// The line feed is allowed. U+0080 to U+009F are the bytes C2 80 to C2 9F.
bool has_control_character(std::string_view text) {
    // The bytes must be unsigned: as negative numbers, those of every non-ASCII character would
    // fall below 0x20. A tab is refused, while "é" (C3 A9) and the no-break space (C2 A0) pass.
    unsigned char before = 0;
    for (const unsigned char byte : text) {
        if ((byte < 0x20 && byte != '\n') || byte == 0x7f || (before == 0xc2 && byte <= 0x9f)) return true;
        before = byte;
    }
    return false;
}

// One object of the package fields, with the label that its refusals carry; that of the connector is empty.
struct Fields {
    JsonView given;
    std::string label;
    net::LocalAddresses local;

    std::string label_of(std::string_view key) const {
        // Under the label "source" the key "docs_url" gives "source.docs_url"; under the empty
        // label it stays "docs_url".
        return label.empty() ? std::string(key) : fmt::format("{}.{}", label, key);
    }
    Fields operator[](std::string_view key) const { return {given[key], label_of(key), local}; }

    // The trimmed text; null when nothing is left.
    Json text(std::string_view key, std::size_t most_characters) const {
        const auto& value = given.json(key);
        if (value.is_null()) return nullptr;
        if (!value.is_string()) refuse(label_of(key), "text expected");
        const auto text = trim(value.text());
        // The limit holds for the trimmed text and counts characters, so accented letters do not
        // use it up faster than plain ones.
        if (char_count(text) > most_characters || has_control_character(text))
            refuse(label_of(key), fmt::format("plain text, {} characters at most", most_characters));
        return text.empty() ? Json() : Json(text);
    }
    Json address(std::string_view key) const {
        Json address = text(key, 500);
        // The address is stored as it was written, apart from the trimming; parsing only decides
        // whether it is accepted.
        if (!address.is_null() && !net::parse_secure_address(address.text(), local))
            refuse(label_of(key), "an https address");
        return address;
    }
    Json endpoint(std::string_view key) const {
        Json endpoint = text(key, 300);
        // The method must be in upper case with one space before the slash: "GET /v3/contacts"
        // passes, "get /v3/contacts" and "GET v3/contacts" do not.
        const auto begins = [&](const std::string& method) { return endpoint.text().starts_with(method + " /"); };
        if (!endpoint.is_null() && std::ranges::none_of(kMethods, begins))
            refuse(label_of(key), "'METHOD /path' as the documentation writes it (GET /v3/contacts)");
        return endpoint;
    }
};

template <typename Rule>
bool is_text_list(const Json& value, std::size_t most, Rule&& rule) {
    // The limit is on the number of texts. An empty list passes, whatever the rule for its items.
    const auto texts = text_list(value);
    return texts && texts->size() <= most && std::ranges::all_of(*texts, rule);
}

Json api_docs_source(const Fields& source) {
    const Json docs = source.address("docs_url");
    // The page is the one member that this kind cannot do without; the others are left out of the
    // stored form when they are missing.
    if (docs.is_null())
        refuse(source.label_of("docs_url"), "the reference page of this endpoint in the official API documentation");
    Json stored = {{"kind", "api_docs"}, {"docs_url", docs}};
    keep_member(stored, "endpoint", source.endpoint("endpoint"));
    keep_member(stored, "docs_version", source.text("docs_version", 60));
    keep_member(stored, "openapi", source.address("openapi"));
    return stored;
}

bool is_personal_segment(std::string_view segment) {
    // A segment made only of digits counts from six of them: "123456" is refused, "12345" and
    // "v123456" are not.
    return segment.find('@') != segment.npos ||
           (segment.size() >= 6 && segment.find_first_not_of("0123456789") == segment.npos);
}

Json check_learned_page(const Fields& source) {
    const auto label = source.label_of("page");
    Json page = source.address("page");
    if (page.is_null()) refuse(label, "the page where the person did the action (https, origin and path)");
    // This comes before the look at the path, because the segments below are taken from the path
    // alone and would not show a query or fragment.
    if (page.text().find_first_of("?#") != std::string_view::npos)
        refuse(label, "origin and path only, no query or fragment (they may carry a person's value)");
    // The address has passed its check by now, so the parse result is used without another test.
    // "/users/1234567/edit" is refused for its middle segment, "/users/42/edit" is not.
    if (std::ranges::any_of(split(net::Url::parse(page.text())->path(), '/'), is_personal_segment)) {
        refuse(label,
               "the path looks like it carries a person's value (an e-mail or a long number): use the page's general "
               "path");
    }
    return page;
}

Json learned_site_source(const Fields& source) {
    Json stored = {{"kind", "learned_site"}, {"page", check_learned_page(source)}};
    keep_member(stored, "request", source.endpoint("request"));
    keep_member(stored, "learned_in", source.text("learned_in", 80));
    if (source.given.json("calls").is_array()) {
        auto& calls = stored["calls"] = Json::array();
        // Entries that are no unsigned numbers are passed over without a refusal, and so is
        // everything after the twentieth that was kept. A `calls` that is no list is ignored.
        for (const auto& call : source.given.list("calls"))
            if (calls.size() < 20 && call.is_number_unsigned()) calls.push_back(call);
    }
    return stored;
}

Json check_source(const Fields& source) {
    // The kind decides which members are read; those of the other kind are not carried into the
    // stored form.
    const auto kind = source.given.text("kind");
    if (kind == "api_docs") return api_docs_source(source);
    if (kind == "learned_site") return learned_site_source(source);
    refuse(source.label_of("kind"),
           "api_docs (an API: docs_url of the endpoint, endpoint 'METHOD /path', docs_version) | learned_site (a site "
           "learned with site_learn_*: page, request, learned_in)");
}

Json check_scopes(const Fields& scopes) {
    // Missing scopes become an empty list, so the stored objects that have `scopes` hold a list in
    // any case.
    if (scopes.given.json().is_null()) return Json::array();
    if (!is_text_list(scopes.given.json(), 30, [](const auto& scope) { return !scope.empty() && scope.size() <= 120; }))
        refuse(scopes.label, "a list of scope names (30 at most)");
    return scopes.given.json();
}

Json check_plan(const Fields& plan) {
    if (plan.given.json().is_null()) return nullptr;
    const Json name = plan.text("name", 80);
    if (name.is_null()) refuse(plan.label, "{name: 'Sales Navigator', docs_url: 'https://…'}");
    // A plan without an address keeps `docs_url` as null, unlike the members that go through
    // keep_member and are then absent.
    return {{"name", name}, {"docs_url", plan.address("docs_url")}};
}

Json check_access(const Fields& access) {
    if (!access.given.json().is_object())
        refuse(access.label, "{scopes?: [..], plan?: {name, docs_url}, role?: 'admin'} ({} = nothing special)");
    // All three members are written even when nothing was given: {} is stored with empty scopes, a
    // null plan and a null role.
    return {{"scopes", check_scopes(access["scopes"])},
            {"plan", check_plan(access["plan"])},
            {"role", access.text("role", 40)}};
}

// Takes the whole `auth` object, not its `methods`, and so reads the list itself and labels each
// entry on its own.
Json check_methods(const Fields& auth) {
    const auto& given = auth.given.json("methods");
    if (!given.is_array() || given.size() > 8) refuse("auth.methods", "up to 8 {kind, label, how_to_get_url, scopes}");
    Json methods = Json::array();
    for (const auto& entry : given) {
        // Each entry is either added or refused, so the number stored so far is also the index of
        // the entry at hand: the third one is labelled "auth.methods[2]".
        const Fields method{entry, fmt::format("auth.methods[{}]", methods.size()), auth.local};
        methods.push_back({{"kind", method.text("kind", 30)},
                           {"label", method.text("label", 80)},
                           {"how_to_get_url", method.address("how_to_get_url")},
                           {"scopes", check_scopes(method["scopes"])}});
    }
    return methods;
}

Json check_parameter(const Fields& parameter, const std::string& name) {
    // The name is checked as strictly as that of a connector, and it comes first, so a bad name is
    // reported before anything inside the parameter.
    if (!is_connector_name(name)) refuse(parameter.label, "a-z0-9_");
    // A parameter without a type is a string.
    const auto type = parameter.given.maybe_text("type").value_or("string");
    if (!contains(kParameterTypes, type)) refuse(parameter.label_of("type"), join(kParameterTypes, " | "));
    const Json description = parameter.text("description", 240);
    // A missing description is stored as an empty text, so that readers find a text there in any
    // case.
    return {{"type", type},
            {"description", description.is_null() ? "" : description},
            {"required", parameter.given.flag("required")}};
}

Json check_parameters(const Fields& parameters) {
    const auto& given = parameters.given.json();
    // `params` must be an object keyed by name; an empty one is accepted and stored as such.
    if (!given.is_object() || given.size() > 10)
        refuse(parameters.label, "{name: {type: string|integer|number|boolean, description}}, 10 at most");
    Json stored = Json::object();
    for (const auto& [name, parameter] : given.items()) stored[name] = check_parameter(parameters[name], name);
    return stored;
}

Json check_service(const Fields& service) {
    const Json name = service.text("name", 80);
    // Only the name is required. A missing homepage or domain is stored as null.
    if (name.is_null()) refuse(service.label, "{name, homepage (https), domain?} of the tool or site");
    return {{"name", name}, {"homepage", service.address("homepage")}, {"domain", service.text("domain", 120)}};
}

bool is_category(const std::string& word) { return contains(kCategories, word); }

// Only the form is checked, not whether such a language exists: "zz" passes, "EN" and "eng" do
// not.
bool is_language(const std::string& code) { return code.size() == 2 && std::ranges::all_of(code, is_lower); }

}  // namespace

// Leaves a missing value out altogether, so that the stored form has no null for it.
void keep_member(Json& stored, const char* name, Json value) {
    if (!value.is_null()) stored[name] = std::move(value);
}

// Gives the numbers in their written order, "1.2.0" as 1, 2 and 0, or nothing when a part is
// missing, empty, too large or followed by other characters, as in "1.2.0-beta".
std::optional<Semver> parse_semver(std::string_view text) {
    const auto parts = split(trim(text), '.');
    Semver version{};
    if (parts.size() != version.size()) return std::nullopt;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto* last = parts[i].data() + parts[i].size();
        // A leading plus sign is skipped by adding the result of starts_with, 0 or 1, to the
        // start, because from_chars does not accept one.
        const auto [end, error] = std::from_chars(parts[i].data() + parts[i].starts_with('+'), last, version[i]);
        if (error != std::errc() || end != last) return std::nullopt;
    }
    return version;
}

void keep_origin_fields(Json& stored, JsonView part, const std::string& label, net::LocalAddresses local) {
    const Fields fields{part, label, local};
    // An object without these members leaves `stored` untouched, so no empty `source` or `access`
    // appears.
    if (part.has("source")) stored["source"] = check_source(fields["source"]);
    if (part.has("access")) stored["access"] = check_access(fields["access"]);
}

void keep_auth_fields(Json& stored, JsonView auth, net::LocalAddresses local) {
    const Fields fields{auth, "auth", local};
    if (auth.has("source")) stored["source"] = check_source(fields["source"]);
    // check_methods gets `fields` itself here, since it looks up `methods` on its own.
    if (auth.has("methods")) stored["methods"] = check_methods(fields);
}

void keep_stream_fields(Json& stored, JsonView stream, const std::string& label, net::LocalAddresses local) {
    const Fields fields{stream, label, local};
    keep_origin_fields(stored, stream, label, local);
    keep_member(stored, "description", fields.text("description", 240));
    if (stream.has("params")) stored["params"] = check_parameters(fields["params"]);
    const auto lane = stream.maybe_text("lane");
    // A stream without a lane passes, and the member is then absent from the stored form; "page"
    // is the only word accepted.
    if (lane && lane != "page") {
        refuse(fmt::format("{}.lane '{}'", label, *lane),
               R"(only "page" (the code runs inside a tab of the site; write it as async function run(ctx)), or leave )"
               "it out");
    }
    keep_member(stored, "lane", or_null(lane));
}

void keep_page(Json& stored, JsonView spec, const char* name, net::LocalAddresses local) {
    // `name` is the member's name in the specification and in the stored form alike, and the label
    // of a refusal.
    keep_member(stored, name, Fields{spec, "", local}.address(name));
}

void keep_connector_fields(Json& stored, JsonView spec, net::LocalAddresses local) {
    const Fields fields{spec, "", local};
    // For values that are stored just as given, without trimming. Null counts as missing and is
    // neither checked nor stored.
    const auto keep_if = [&](const char* name, const auto& is_good, const std::string& rule) {
        const auto& value = spec.json(name);
        if (!value.is_null() && !is_good(value)) refuse(name, rule);
        keep_member(stored, name, value);
    };
    keep_member(stored, "title", fields.text("title", 80));
    keep_member(stored, "description", fields.text("description", 400));
    keep_member(stored, "changes", fields.text("changes", 240));
    const Json semver = fields.text("semver", 20);
    // Parsing serves only as the check: the trimmed text is what is stored, not the numbers.
    if (!semver.is_null() && !parse_semver(semver.text())) refuse("semver", "MAJOR.MINOR.PATCH (1.2.0)");
    keep_member(stored, "semver", semver);
    if (spec.has("service")) stored["service"] = check_service(fields["service"]);
    keep_page(stored, spec, "icon", local);
    keep_page(stored, spec, "terms_url", local);
    keep_if(
        "categories", [](const Json& value) { return is_text_list(value, 3, is_category); },
        "up to 3 of " + join(kCategories, ", "));
    keep_if(
        "languages", [](const Json& value) { return is_text_list(value, 8, is_language); },
        "up to 8 two-letter codes (en, fr)");
    // Both true and false are kept, so a stored false stays distinct from no answer.
    keep_if("personal_data", std::mem_fn(&Json::is_boolean),
            "true when the connector reads names, e-mails, phones or other personal data");
    // This return ends the function for every specification without an `origin` object, so a new
    // field has to be kept above it.
    if (!spec.json("origin").is_object()) return;
    // Only these four members of `origin` are carried over; whatever else it holds is dropped.
    for (const auto* key : {"site", "author", "version", "sha256"}) stored["origin"][key] = spec["origin"].json(key);
}

}  // namespace tavro
