/*
 * Keeps the built-in transforms as constant tables of JavaScript source, each with the hooks that
 * may use it and a description of what it reveals. Callers list the packs or look up a transform
 * by its dotted name, and a view uses a second spelling with an underscore. Nothing here runs the
 * scripts. The tables are fixed at compile time, when it is also checked that no transform with a
 * secret is offered to views.
 */
#include "transforms/builtin_packs.h"

#include <fmt/format.h>

#include <algorithm>

namespace tavro {

namespace {

constexpr std::string_view kEverywhere[] = {"policy", "fetch", "view"};
// A keyed function that SQL can call would let a reader test guesses.
constexpr std::string_view kNotInSql[] = {"policy", "fetch"};

// Each script gives null where nothing usable is left, such as for blank text. `pseudonym` trims
// and lowers its text before `hmac`, so " Ann" and "ann" get one label; a change to that step
// would change labels. `keep_first` forces its argument into the range: 0 counts as 1 and 25 as
// 10, and "Katharina" with 3 gives "Kat…".
constexpr PackTransform kAnonymization[] = {
    {.name = "pseudonym",
     .hooks = kNotInSql,
     .arguments = 0,
     .uses_secret = true,
     .reads = "any text",
     .gives = "text",
     .reveals = "a stable label (\"P-\" and 12 hex digits) computed with a secret of this workspace: the same value "
                "always gives the same label, the value cannot be recovered from it",
     .code = R"js(function transform(value) {
    const text = String(value).trim().toLowerCase();
    return text === '' ? null : 'P-' + hmac(text).slice(0, 12);
}
)js"},
    {.name = "email_domain",
     .hooks = kEverywhere,
     .arguments = 0,
     .uses_secret = false,
     .reads = "e-mail addresses",
     .gives = "text",
     .reveals = "the domain of an e-mail (\"@example.com\"), never the part before the @",
     .code = R"js(function transform(value) {
    const text = String(value).trim();
    const at = text.lastIndexOf('@');
    const domain = at < 0 ? '' : text.slice(at + 1).trim();
    return domain === '' ? null : '@' + domain;
}
)js"},
    {.name = "month_only",
     .hooks = kEverywhere,
     .arguments = 0,
     .uses_secret = false,
     .reads = "dates that begin with the year, such as 2024-03-15",
     .gives = "text",
     .reveals = "the year and the month of a date (\"2024-03\"), nothing else",
     .code = R"js(function transform(value) {
    const date = /^(\d{4})[-\/](\d{2})/.exec(String(value).trim());
    return date ? date[1] + '-' + date[2] : null;
}
)js"},
    {.name = "keep_first",
     .hooks = kEverywhere,
     .arguments = 1,
     .uses_secret = false,
     .reads = "any text",
     .gives = "text",
     .reveals = "the first n characters (1 to 10) then an ellipsis",
     .code = R"js(function transform(value, n) {
    const text = String(value).trim();
    const count = Math.min(Math.max(n | 0, 1), 10);
    // A character takes one or two places of a text.
    return text === '' ? null : [...text.slice(0, 2 * count)].slice(0, count).join('') + '…';
}
)js"},
};

constexpr BuiltinPack kPacks[] = {
    {.id = "anonymization",
     .name = "Anonymization",
     .version = "1",
     .purpose = "Show personal data as a stable pseudonym, an e-mail domain, a month or the first characters: per "
                "column, for a team or one assistant, or before the data is stored.",
     .transforms = kAnonymization},
};

// This runs in the assertion below, so a secret transform that lists "view" stops the build.
// `pseudonym` passes because its hooks are "policy" and "fetch".
constexpr bool keeps_secrets_out_of_sql(const BuiltinPack& pack) {
    return std::ranges::none_of(pack.transforms, [](const PackTransform& transform) {
        return transform.uses_secret && std::ranges::find(transform.hooks, "view") != transform.hooks.end();
    });
}
static_assert(std::ranges::all_of(kPacks, keeps_secrets_out_of_sql),
              "a transform that uses the secret cannot have the view hook");

}  // namespace

bool PackTransform::offers(std::string_view hook) const { return std::ranges::find(hooks, hook) != hooks.end(); }

std::span<const BuiltinPack> builtin_packs() { return kPacks; }

// The id has to match exactly, case included. The pointer leads into the constant table and so
// stays valid; it is null for an unknown id.
const BuiltinPack* find_builtin_pack(std::string_view id) {
    const auto* pack = std::ranges::find(kPacks, id, &BuiltinPack::id);
    return pack == std::end(kPacks) ? nullptr : pack;
}

// `find_pack_transform` takes this form apart again, so the separator has to be the same in both.
std::string pack_transform_name(const BuiltinPack& pack, const PackTransform& transform) {
    return fmt::format("{}.{}", pack.id, transform.name);
}

// In SQL a dot would separate a schema from a name, hence the underscore:
// "anonymization_month_only".
std::string view_function_name(const BuiltinPack& pack, const PackTransform& transform) {
    return fmt::format("{}_{}", pack.id, transform.name);
}

std::optional<FoundTransform> find_pack_transform(std::string_view name) {
    // The first dot divides the name: "anonymization.month_only" gives the pack "anonymization"
    // and the transform "month_only". Any further dot belongs to the second part, which then
    // matches none of the transforms here. A missing dot, an unknown pack and an unknown transform
    // all give an absent result.
    const auto dot = name.find('.');
    const auto* pack = dot == name.npos ? nullptr : find_builtin_pack(name.substr(0, dot));
    if (!pack) return std::nullopt;
    const auto transform = std::ranges::find(pack->transforms, name.substr(dot + 1), &PackTransform::name);
    if (transform == pack->transforms.end()) return std::nullopt;
    return FoundTransform{*pack, *transform};
}

}  // namespace tavro
