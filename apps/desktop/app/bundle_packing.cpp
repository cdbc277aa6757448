/*
 * Climbs from the program's file to a checkout's packing script and runs it with bash, waiting for
 * its end.
 */
#include <fmt/format.h>

#include "app/config.h"
#include "base/error.h"
#include "base/process.h"

namespace tavro::desktop {

namespace {

namespace fs = std::filesystem;

constexpr int kMostAncestors = 7;

std::optional<fs::path> find_script(fs::path place) {
    // The first round looks in the program's own folder: for `/a/b/prog` the order is `/a/b`,
    // `/a`, `/`. At the root the parent is the root again, so further rounds repeat that look.
    for (int ancestor = 1; ancestor <= kMostAncestors; ++ancestor) {
        place = place.parent_path();
        const auto script = place / "apps/desktop/bridge/pack.sh";
        if (std::error_code absent; fs::is_regular_file(script, absent)) return script;
    }
    return std::nullopt;
}

// An Error while running counts as a failed pack, just like a status other than 0.
bool packs(const fs::path& script, const fs::path& target) try {
    const auto run = Child({.arguments = {"bash", script, target}, .pipe_errors = true}).collect({}).value();
    fmt::print(stderr, "{}", run.errors);
    return run.status == 0;
} catch (const Error&) {
    return false;
}

}  // namespace

bool pack_bundle_in_checkout(const fs::path& program, const fs::path& target) {
    const auto script = find_script(program);
    if (script && !packs(*script, target)) throw Error("Could not pack the bridge file.");
    return script.has_value();
}

}  // namespace tavro::desktop
