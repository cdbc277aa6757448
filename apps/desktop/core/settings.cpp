/*
 * Reads, checks and writes the settings file. Loading passes through `decode`, which checks the
 * kinds of the members, and then `normalized`, which checks their values; a failure in either
 * gives the defaults. Saving does not check, so a value that breaks a rule is written and the next
 * load answers with the defaults.
 */
#include "core/settings.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <set>

#include "base/error.h"
#include "base/files.h"
#include "base/text.h"

namespace tavro::desktop {

namespace {

// Starts from the default rights and strikes out those not granted, so order and duplicates in the
// input don't matter: " schema ", "write", "write" gives read, write, schema. Blank entries are
// skipped, and an unknown right throws.
std::vector<std::string> normalized_rights(const std::vector<std::string>& given) {
    auto rights = Settings().rights;
    std::set<std::string> granted = {"read"};
    for (const auto& entry : given) {
        const auto right = trim(entry);
        if (!right.empty() && !contains(rights, right)) throw Error(fmt::format("unknown right: {}", right));
        granted.emplace(right);
    }
    std::erase_if(rights, [&](const std::string& right) { return !granted.contains(right); });
    return rights;
}

}  // namespace

Settings Settings::load(const Paths& paths) {
    const auto text = read_if_present(paths.settings_file()).value_or("");
    const auto value = parse_json(text);
    if (!value || repeats_member(text)) return {};
    try {
        return decode(*value).value_or(Settings()).normalized();
    } catch (const Error&) {
        return {};
    }
}

std::optional<Settings> Settings::decode(const Json& value) {
    if (!value.is_object()) return std::nullopt;
    auto members = Settings().json();
    // Lays the given members over the defaults. A member with an unknown name gets in as well, but
    // is never read.
    members.update(value);
    auto rights = text_list(members["rights"]);
    if (!rights || !members["workspace"].is_string() || !members["data_dir"].is_string()) return std::nullopt;
    return Settings{text_or_empty(members["workspace"]), std::move(*rights), text_or_empty(members["data_dir"])};
}

Settings Settings::normalized() const {
    const std::string name(trim(workspace));
    // The whole trimmed name must match: one letter and up to 40 further characters.
    if (!RE2::FullMatch(name, "[a-z][a-z0-9_]{0,40}"))
        throw Error(
            "invalid space name: a lowercase letter, then lowercase letters, digits or _ (41 characters at most)");
    Settings clean{name, normalized_rights(rights), std::string(trim(data_dir))};
    if (clean.data_dir.empty()) throw Error("enter a folder for the data");
    return clean;
}

void Settings::save(const Paths& paths) const {
    create_folder(paths.root);
    write_file(paths.settings_file(), json_text(json(), 2));
}

Json Settings::json() const { return {{"workspace", workspace}, {"rights", rights}, {"data_dir", data_dir}}; }

}  // namespace tavro::desktop
