#include "api/overviews.h"

#include <fmt/format.h>

#include <filesystem>

#include "api/workspaces.h"
#include "base/platform.h"
#include "base/text.h"
#include "console/demo.h"
#include "console/overview.h"

namespace tavro::api {

namespace {

constexpr int kListedFeedback = 200;

Json data_part(const RouteCall& call, Store& store) {
    return console_data(call.reader(store), call.server.daily_backups, call.query("part"),
                        net::query_value(call.request.query, "table"));
}

std::string shell_word(const std::filesystem::path& path) {
    return fmt::format("'{}'", replace_all(path.string(), "'", "'\\''"));
}

// What writes the workspace into a file, in a terminal of this server's machine. The script of a checkout finds the
// master key of the server that it starts; that of the desktop application's server lies in the keychain.
std::string export_command(const Settings& settings, std::string_view workspace) {
    const auto program = platform::program_path();
    const auto script = program.parent_path().parent_path() / "tools/run";
    std::error_code error;
    const bool by_script = settings.parent == 0 && std::filesystem::exists(script, error);
    return fmt::format("{}TAVRO_DATA_DIR={} CORE_WORKSPACE={} {} export-space ~/tavro-space.export",
                       settings.local && !by_script ? "CORE_LOCAL=1 " : "",
                       shell_word(std::filesystem::absolute(settings.data_dir).lexically_normal()),
                       shell_word(workspace), shell_word(by_script ? script : program));
}

}  // namespace

Answer admin_overview(RouteCall& call) {
    const auto reader = call.reader(*call.store);
    const auto& backups = call.server.daily_backups;
    if (!call.requester.manages()) return console_summary(reader, backups);
    Json overview = console_admin_overview(reader, backups);
    // It runs with the master key, which nobody else may use.
    if (call.requester.administrator())
        overview["export_command"] = export_command(call.server.settings, call.store->workspace());
    return overview;
}

Answer local_overview(RouteCall& call) {
    return console_overview(call.reader(local_store(call, call.query("workspace"))), call.server.daily_backups);
}

Answer admin_data(RouteCall& call) { return data_part(call, *call.store); }

Answer local_data(RouteCall& call) { return data_part(call, local_store(call, call.query("workspace"))); }

Answer site_icon(RouteCall& call) {
    const auto icon = call.server.site_icons.favicon_for_domain(call.query("host"));
    return Json{{"icon", icon ? Json(*icon) : Json()}};
}

Answer feedback_list(RouteCall& call) {
    return Json{{"feedback", newest_feedback(call.reader(*call.store), kListedFeedback)}};
}

Answer admin_demo_load(RouteCall& call) { return console_demo_data(*call.store); }

}  // namespace tavro::api
