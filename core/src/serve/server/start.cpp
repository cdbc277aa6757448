#include "server/start.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <spdlog/cfg/helpers.h>
#include <spdlog/spdlog.h>
#include <sys/file.h>
#include <unistd.h>

#include "base/env.h"
#include "base/files.h"
#include "base/platform.h"
#include "base/stop_signals.h"
#include "base/text.h"
#include "base/ticker.h"
#include "hub/companion_folder.h"
#include "net/server.h"
#include "net/url.h"
#include "runs/run_jobs.h"
#include "server/master_key.h"
#include "server/router.h"
#include "server/routes.h"
#include "state/server_state.h"
#include "store/backups.h"
#include "store/people.h"

namespace tavro {

namespace {

constexpr std::size_t kTokenLength = 24;
// Answers of some 100 KB come and go all the time: giving their memory back to the system after each costs more than
// making them.
constexpr int kFreedMemoryKept = 16 * 1024 * 1024;
constexpr auto kSchedulePeriod = std::chrono::seconds(15);
constexpr auto kMeaningWatchPeriod = std::chrono::seconds(2);
constexpr auto kParentWatchPeriod = std::chrono::milliseconds(500);

void start_logging() {
    spdlog::set_pattern("%Y-%m-%d %H:%M:%S %l %v");
    spdlog::set_level(spdlog::level::info);
    spdlog::cfg::helpers::load_levels(env_or("TAVRO_LOG", ""));
}

std::string port_text() { return env("CORE_PORT").value_or(env_or("PORT", "10000")); }

std::vector<std::string> default_rights() {
    std::vector<std::string> rights;
    for (const auto& piece : split(env_or("CORE_DEFAULT_RIGHTS", "read"), ','))
        if (const auto right = trim(piece); !right.empty()) rights.emplace_back(right);
    return rights;
}

// In local mode nobody needs the administration token: unless one is given it is random and known to nobody.
std::string admin_token(bool local) {
    auto token = env_or("CORE_ADMIN_TOKEN", "");
    if (token.empty() && !local) throw Error("missing variable CORE_ADMIN_TOKEN");
    return token.empty() ? random_hex(kTokenLength) : token;
}

void read_tokens(ServerState& state) {
    const auto service = env("CORE_SERVICE_TOKEN");
    if (!service) throw Error("missing variable CORE_SERVICE_TOKEN");
    const auto admin = admin_token(state.local);
    if (service->size() < kTokenLength || admin.size() < kTokenLength || *service == admin)
        throw Error("CORE_SERVICE_TOKEN and CORE_ADMIN_TOKEN: at least 24 characters each, and different");
    state.service_digest = sha256(*service);
    state.admin_digest = sha256(admin);
    const auto provision = env_or("CORE_PROVISION_TOKEN", "");
    if (provision.size() >= kTokenLength && provision != *service && provision != admin)
        state.provision_digest = sha256(provision);
}

void save_local_owner(ServerState& state) {
    try {
        person_set(state.registry.default_store(), kLocalOwner, state.default_rights, {});
    } catch (const Error& error) {
        spdlog::warn("the local owner's rights are not saved: {}", error.what());
    }
}

void schedules_backups_tick(ServerState& state) {
    for (Store* store : state.registry.list()) {
        if (state.stop.raised()) return;
        run_due_schedules(state.run_services(), *store);
        backup_daily(*store);
    }
}

// How people reach this server; links go on with a slash of their own.
std::string public_address() {
    return net::without_trailing_slashes(env_or("CORE_PUBLIC_URL", "http://127.0.0.1:" + port_text()));
}

// The desktop application's process; 0 when another program started this server.
auto parent_pid() { return env_number("TAVRO_PARENT_PID", 0, 0, std::numeric_limits<pid_t>::max()); }

// After a crash of the desktop application its server takes a moment to stop, and the next run's server waits for that.
// On a file system without locks the server starts at once.
Descriptor wait_for_data_folder(const std::filesystem::path& data_dir) {
    if (parent_pid() == 0) return Descriptor();
    std::error_code reported_by_the_first_store;
    std::filesystem::create_directories(data_dir, reported_by_the_first_store);
    Descriptor folder(::open(data_dir.c_str(), O_RDONLY | O_CLOEXEC));
    if (folder) ::flock(folder.number(), LOCK_EX);
    return folder;
}

// A server that outlived the desktop application would share its data with the one that the next run starts. The
// system's own signal for a parent's death is no help: it comes as soon as the thread that started us ends.
std::optional<Ticker> watch_parent(const std::stop_token& stop) {
    const auto parent = parent_pid();
    if (parent == 0) return std::nullopt;
    return std::make_optional<Ticker>(
        "watch on the parent", stop, [] { return kParentWatchPeriod; },
        [parent] {
            if (::getppid() != parent) ::kill(::getpid(), SIGTERM);
        });
}

}  // namespace

void serve() {
    platform::keep_freed_memory(kFreedMemoryKept);
    const auto descriptors = platform::raise_descriptor_limit();
    ::signal(SIGPIPE, SIG_IGN);
    start_logging();
    const std::filesystem::path data_dir = env_or("TAVRO_DATA_DIR", "./data");
    const bool local = env("CORE_LOCAL") == "1";

    const auto master_key = load_master_key(data_dir, local);
    const auto data_folder_lock = wait_for_data_folder(data_dir);
    ServerState state(data_dir, master_key, env_or("CORE_WORKSPACE", "default"));
    state.local = local;
    read_tokens(state);
    state.default_rights = default_rights();
    state.public_base_url = public_address();
    if (local) {
        save_local_owner(state);
        state.link.emplace(GatewayLink::Settings{data_dir, master_key, env_or("CORE_SERVICE_TOKEN", "")}, state.http,
                           state.stop.token());
    }
    Store& default_store = state.registry.default_store();
    recover_extensions_at_start(default_store);

    // Until here a signal ends the process at once, also while it waits for the key.
    const StopSignals stop_signals;
    const auto parent_watch = watch_parent(state.stop.token());
    state.telemetry.start();
    state.indexers.nudge(default_store);
    if (local) spdlog::info("companion: extension folder {}", companion_extension_install().value_or("none").string());

    const McpEndpoint mcp(state);
    Router router(state, all_routes(mcp));
    // A quarter of the descriptors stays free for databases, files and outbound requests, however many callers come.
    const net::Server::Options listening{.address = env_or("CORE_BIND", local ? "127.0.0.1" : "0.0.0.0"),
                                         .port = port_text(),
                                         .most_connections = descriptors - descriptors / 4};
    net::Server server(listening, state.pool, [&](const net::Request& head) { return router.plan(head); });
    spdlog::info("tavro-core listening on {}", port_text());
    if (state.link) state.link->start(server.port());

    const Ticker schedules_and_backups(
        "schedules and daily backups", state.stop.token(), [] { return kSchedulePeriod; },
        [&] { schedules_backups_tick(state); });
    // Finds the rows that no tool call announced, such as those of a connector's run.
    const Ticker meaning_watcher(
        "search by meaning", state.stop.token(), [] { return kMeaningWatchPeriod; },
        [&] { state.indexers.watch(default_store); });
    const Ticker writeback("write-back", state.stop.token(), writeback_tick_ms, [&] {
        for (Store* store : state.registry.list()) state.outbox_sender.tick(*store);
    });

    stop_signals.wait();
    // The order of a stop is told at ServerState.
    state.stop.raise();
    server.stop();
}

}  // namespace tavro
