/*
 * Stores each workspace under its slug as the owning account and the row that clients see.
 * Creating one derives a free slug from its name, and the sign-in rule is later applied to the
 * stored row. Both happen inside the state file's change, so the checks and the edit see the same
 * data and a refusal leaves the file as it was.
 */
#include "stand_in/handlers.h"

#include "base/ascii.h"
#include "base/json_view.h"
#include "base/text.h"

namespace tavro::stand_in {

namespace {

// Counts the number at the end as well, as in "cafe-co-2".
constexpr std::size_t kLongestSlug = 39;

// "Café & Co." gives "cafe-co".
std::string slug_words(std::string_view name) {
    std::string slug;
    for (const char c : ascii_lower(plain_letters(name))) {
        // Bytes outside ASCII that are left after plain_letters are dropped without a hyphen,
        // while a run of other ASCII characters gives a single one. A name that leaves nothing
        // becomes "workspace".
        const bool is_ascii = static_cast<unsigned char>(c) < 0x80;
        if (is_lower_or_digit(c)) {
            slug += c;
        } else if (is_ascii && !slug.empty() && !slug.ends_with('-')) {
            slug += '-';
        }
    }
    return slug.empty() ? "workspace" : slug;
}

// A slug is unique among all accounts, because it names the workspace's data on a machine that they may share.
std::string free_slug(const Json& workspaces, std::string_view name) {
    const auto words = slug_words(name);
    for (int number = 1;; ++number) {
        const auto ending = number == 1 ? "" : "-" + std::to_string(number);
        // The words give way to the ending: with "-2" they are cut to 37 characters, so the whole
        // stays within 39.
        auto slug = words.substr(0, kLongestSlug - ending.size());
        // The cut can fall right after a hyphen, and a name such as "Cafe!" ends in one. Without
        // this step the second of them would be "cafe--2".
        if (slug.ends_with('-')) slug.pop_back();
        if (!workspaces.contains(slug + ending)) return slug + ending;
    }
}

Json new_row(const std::string& slug, std::string_view name) {
    return {{"slug", slug},   {"name", name},      {"kind", "local"},      {"role", "owner"},
            {"plan", "team"}, {"domain", nullptr}, {"require_sso", false}, {"claude_connected_at", nullptr}};
}

void apply_domain_rule(Json& row, JsonView rule, const std::string& account) {
    if (const auto domain = rule.maybe_text("domain")) {
        if (!ascii_lower(account).ends_with("@" + ascii_lower(*domain)))
            throw Refusal(403, "you can claim only the domain of your own e-mail address");
        row["domain"] = ascii_lower(*domain);
    }
    if (const auto required = rule.maybe_flag("require_sso")) {
        // The domain was applied first, so one request may both claim a domain and require it.
        if (*required && row["domain"].is_null()) throw Refusal(400, "claim a domain before you require it");
        row["require_sso"] = *required;
    }
}

}  // namespace

net::Response list_workspaces(Call& call) {
    const auto workspaces = call.service.workspaces.read();
    auto rows = Json::array();
    for (const JsonView workspace : workspaces)
        if (workspace.text("account") == call.account) rows.push_back(workspace.json("row"));
    return json_answer({{"workspaces", rows}});
}

net::Response create_workspace(Call& call) {
    const auto body = call.json();
    const auto name = fold_space(JsonView(body).text("name"));
    if (name.empty()) throw Refusal(400, "a workspace needs a name");
    if (JsonView(body).maybe_text("kind").value_or("local") != "local")
        throw Refusal(400, "the stand-in has local workspaces only");
    Json row;
    call.service.workspaces.change([&](Json& workspaces) {
        // The slug is chosen under the lock of the change, so two requests at once cannot take the
        // same one.
        const auto slug = free_slug(workspaces, name);
        row = new_row(slug, name);
        workspaces[slug] = {{"account", call.account}, {"row", row}};
    });
    return json_answer(row);
}

net::Response set_sign_in_domain(Call& call) {
    const auto rule = call.json();
    const auto& slug = call.path[0];
    Json row;
    call.service.workspaces.change([&](Json& workspaces) {
        // Another account's workspace gets the same 404 as an unknown slug.
        if (JsonView(workspaces)[slug].text("account") != call.account) throw Refusal(404, "unknown workspace");
        apply_domain_rule(workspaces[slug]["row"], rule, call.account);
        row = workspaces[slug]["row"];
    });
    return json_answer(row);
}

}  // namespace tavro::stand_in
