/*
 * Adds unfinished builder sessions to the connectors overview. The sessions of the last three days
 * are reduced to one per connector, and those in the phase "done" are dropped. The rest are merged
 * by name into the list that `connectors_overview` returns: a listed connector keeps its entry and
 * gains the build's state, while an unlisted one gets an entry made from the session's row.
 */
#include "builder/overview.h"

#include <algorithm>
#include <map>

#include "base/json_view.h"
#include "connectors/connection_status.h"
#include "db/stored_times.h"
#include "definitions/addresses.h"

namespace tavro {

namespace {

struct Build {
    Json entry;  // for a connector that does not exist yet
    std::string phase;
    bool paused;
};

// The latest session decides, so that one which was given up does not show beside a later one that is finished.
std::map<std::string, Build> builds_by_connector(db::Connection& db) {
    std::map<std::string, Build> builds;
    for (auto& row : db.query("SELECT connector, name, domain, docs_url, state, coalesce(updated_at, created_at) AS at "
                              "FROM _tavro_builder WHERE " +
                              sql::is_recent("at", "'3 days'") + " ORDER BY at, rowid")) {
        const auto state = parse_json(row.view(4)).value_or(nullptr);
        const auto docs_host = host_of(row.text(3));
        builds[row.text(0)] = {.entry = {{"name", row.text(0)},
                                         {"label", row.text(1)},
                                         {"version", nullptr},
                                         {"connected", false},
                                         {"host", row.text(2)},
                                         {"docs_host", docs_host ? Json(*docs_host) : Json()}},
                               .phase = JsonView(state).text("phase"),
                               .paused = JsonView(state).flag("paused")};
    }
    // Finished builds go after the rows are reduced, not in the query: otherwise an older,
    // abandoned session of the same connector would take the place of the finished one.
    std::erase_if(builds, [](const auto& build) { return build.second.phase == "done"; });
    return builds;
}

}  // namespace

Json connectors_overview_with_builds(TokenCache& tokens, const Caller& caller) {
    auto overview = connectors_overview(tokens, caller);
    auto& entries = overview["connectors"].elements();
    const auto name_of = [](JsonView entry) { return entry.text("name"); };
    for (auto& [name, build] : builds_by_connector(*store_reader(caller.store))) {
        // The binary search relies on entries sorted by name. Inserting at the place it finds
        // keeps that order for the next build. For a connector already listed, `build.entry` is
        // left unused.
        auto entry = std::ranges::lower_bound(entries, name, {}, name_of);
        if (entry == entries.end() || name_of(*entry) != name) entry = entries.insert(entry, std::move(build.entry));
        const Json building = {{"phase", build.phase}, {"paused", build.paused}};
        entry->update(building);
        (*entry)["building"] = building;
    }
    return overview;
}

}  // namespace tavro
