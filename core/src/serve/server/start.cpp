#include "server/commands.h"

#include <fmt/format.h>
#include <signal.h>
#include <spdlog/spdlog.h>
#include <unistd.h>

#include <thread>

#include "base/browser_page.h"
#include "base/env.h"
#include "base/files.h"
#include "base/platform.h"
#include "base/stop_signals.h"
#include "base/text.h"
#include "base/ticker.h"
#include "mcp/endpoint.h"
#include "net/client.h"
#include "net/proxy.h"
#include "net/server.h"
#include "runs/run_jobs.h"
#include "server/data_folder_lock.h"
#include "server/master_key.h"
#include "server/router.h"
#include "server/start_report.h"
#include "state/server_state.h"
#include "store/backups.h"
#include "store/compaction.h"
#include "store/layout.h"
#include "store/people.h"
#include "store/unread_tables.h"

namespace tavro {

namespace {

constexpr std::size_t kTokenLength = 24;
// Answers of some 100 KB come and go all the time: giving their memory back to the system after each costs more than
// making them.
constexpr platform::MemoryAreas kMemoryAreas = {.count = 8, .largest_block = 16 << 20, .kept = 2 << 20};
constexpr auto kIdleMemoryKept = std::chrono::seconds(15);
// A search reads the vectors of a large table for a second or more.
constexpr auto kVectorsKept = std::chrono::minutes(10);
constexpr auto kTidyPeriod = std::chrono::seconds(5);
// In a busy second a journal grows so long that a commit would wait for its copy.
constexpr auto kJournalPeriod = std::chrono::milliseconds(250);
constexpr auto kOldRowsPeriod = std::chrono::seconds(5);
constexpr auto kSchedulePeriod = std::chrono::seconds(15);
constexpr auto kMeaningWatchPeriod = std::chrono::seconds(2);
constexpr auto kFirstCheckPeriod = std::chrono::seconds(1);
constexpr auto kParentWatchPeriod = std::chrono::milliseconds(500);
constexpr auto kTimeForOldServer = std::chrono::seconds(10);
constexpr auto kReportPeriod = std::chrono::seconds(1);
constexpr auto kLockPause = std::chrono::milliseconds(20);

void start_logging(const Settings& settings) {
    spdlog::set_pattern("%Y-%m-%d %H:%M:%S %l %v");
    const auto wanted = ascii_lower(settings.log_level);
    const auto level = spdlog::level::from_str(wanted);
    const bool known = level != spdlog::level::off || wanted == "off";
    spdlog::set_level(known ? level : spdlog::level::info);
    if (!known && !wanted.empty()) spdlog::warn("TAVRO_LOG is '{}', which is no level: info is used", wanted);
    for (const auto& text : settings.misread) spdlog::warn(text);
    // It may hold a password, so only its name is told.
    for (const auto& name : net::misread_proxies())
        spdlog::warn("{} holds no proxy's address: requests that it concerns fail", name);
    if (!net::has_certificate_roots())
        spdlog::warn("SSL_CERT_FILE names no file of certificates: no other server is trusted");
}

// Links for people begin with it, and a browser takes one without a scheme for a path.
void check_public_address(const std::string& address) {
    if (!address.starts_with("https://") && !address.starts_with("http://"))
        throw Error(fmt::format("CORE_PUBLIC_URL must begin with https:// or http://, and is '{}'", address));
}

// The server listens last, and a start that is refused makes no workspace.
void check_port(const std::string& port) {
    try {
        net::port_number(port);
    } catch (const Error& error) {
        throw Error(fmt::format("CORE_PORT: {}", error.what()));
    }
}

// In local mode nobody needs the administration token: unless one is given it is random and known to nobody.
std::string admin_token(bool local) {
    auto token = env_or("CORE_ADMIN_TOKEN", "");
    if (token.empty() && !local) throw Error("missing variable CORE_ADMIN_TOKEN");
    return token.empty() ? random_hex(kTokenLength) : token;
}

struct Tokens {
    std::string service;  // the relay needs it
    Digest admin;
    std::optional<Digest> provision;
};

Tokens read_tokens(bool local) {
    auto service = env("CORE_SERVICE_TOKEN");
    if (!service) throw Error("missing variable CORE_SERVICE_TOKEN");
    const auto admin = admin_token(local);
    if (service->size() < kTokenLength || admin.size() < kTokenLength || *service == admin)
        throw Error("CORE_SERVICE_TOKEN and CORE_ADMIN_TOKEN: at least 24 characters each, and different");
    const auto provision = env_or("CORE_PROVISION_TOKEN", "");
    const bool provisions = provision.size() >= kTokenLength && provision != *service && provision != admin;
    if (!provisions && !provision.empty())
        spdlog::warn("CORE_PROVISION_TOKEN: provisioning is off, because it takes {} characters and a token of its own",
                     kTokenLength);
    return {std::move(*service), sha256(admin), provisions ? std::optional(sha256(provision)) : std::nullopt};
}

void save_local_owner(ServerState& state) {
    try {
        person_grant(state.registry.default_store(), kLocalOwner, state.settings.default_rights);
    } catch (const Error& error) {
        spdlog::warn("the local owner's rights are not saved: {}", error.what());
    }
}

// Newcomers keep the rights that they begin with, so a misspelt one must show before they come.
void refuse_unknown_rights(const Settings& settings) {
    try {
        check_rights(settings.default_rights);
    } catch (const Error& error) {
        throw Error(fmt::format("CORE_DEFAULT_RIGHTS: {}. Write them with commas between them, as in read,write",
                                error.what()));
    }
}

void name_unserved_workspaces(ServerState& state) {
    for (const auto& name : state.registry.unserved())
        spdlog::warn(
            "workspace '{}' lies in the data folder, but is neither served nor backed up, because '{}' does not list "
            "it. PUT /admin/workspaces/{} brings it back",
            name, state.registry.default_workspace(), name);
}

void schedules_backups_tick(ServerState& state) {
    state.disk_reserve.renew();
    for (Store* store : state.registry.list()) {
        if (state.stop.raised()) return;
        run_due_schedules(state.run_services(), *store);
        state.daily_backups.make_due(*store);
        compact_when_quiet(*store);
    }
}

// Two servers on the same data would each run its schedules and send its changes. An old server takes a moment to stop,
// as that of a desktop application that crashed, so this one waits for it.
DataFolderLock lock_data_folder(const std::filesystem::path& data_dir, StartReport& report) {
    std::error_code reported_by_the_first_store;
    std::filesystem::create_directories(data_dir, reported_by_the_first_store);
    DataFolderLock lock(data_dir);
    if (lock.take()) return lock;
    spdlog::info("waiting until another server has left the data in {}", data_dir.string());
    for (const auto deadline = deadline_after(kTimeForOldServer); !lock.take();
         std::this_thread::sleep_for(kLockPause)) {
        report.at_work("Waiting until another engine has left your data…");
        if (std::chrono::steady_clock::now() >= deadline)
            throw Error(
                fmt::format("Another server uses the data in {}. Stop it, then start again.", data_dir.string()));
    }
    return lock;
}

// Earlier versions let other users of the machine read the data. Whoever can read the index of a workspace's journal
// can also lock it, and so stop every write. The umask is not enough, because SQLite gives a journal its database's
// mode.
void keep_others_out(const std::filesystem::path& data_dir) {
    namespace fs = std::filesystem;
    const auto make_private = [](const fs::path& path) {
        fs::permissions(path, fs::perms::group_all | fs::perms::others_all, fs::perm_options::remove);
    };
    // The data folder itself may be one that holds more than Tavro's data, so it stays as it is.
    const auto writable_by_others = fs::perms::group_write | fs::perms::others_write;
    if (fs::exists(data_dir) && (fs::status(data_dir).permissions() & writable_by_others) != fs::perms::none)
        spdlog::warn("other users of this machine can replace the data, because they may write to the folder {}",
                     data_dir.string());
    for (const auto* name : {"ws", "backups", "extensions", "reserve"}) {
        try {
            const auto folder = data_dir / name;
            if (!fs::exists(folder)) continue;
            make_private(folder);
            if (!fs::is_directory(folder)) continue;
            for (const auto& entry : fs::recursive_directory_iterator(folder))
                if (!entry.is_symlink()) make_private(entry.path());
        } catch (const fs::filesystem_error& error) {
            spdlog::warn("other users of this machine may reach the data: {}: {}", error.path1().string(),
                         error.code().message());
        }
    }
}

// A server that outlived the desktop application would share its data with the one that the next run starts. The
// system's own signal for a parent's death is no help: it comes as soon as the thread that started us ends.
std::optional<Ticker> watch_parent(pid_t parent, const std::stop_token& stop) {
    if (parent == 0) return std::nullopt;
    return std::make_optional<Ticker>(
        "watch on the parent", stop, [] { return kParentWatchPeriod; },
        [parent] {
            if (::getppid() != parent) ::kill(::getpid(), SIGTERM);
        });
}

// After a busy time the server becomes as small as before.
void tidy_memory(ServerState& state) {
    bool freed = state.indexers.free_unused_vectors(kVectorsKept);
    for (Store* store : state.registry.list()) freed |= store->free_idle_memory(kIdleMemoryKept);
    if (freed) platform::return_freed_memory();
}

// A new or locked keyring asks the person for its password, and they may take minutes.
std::string wait_for_master_key(const Settings& settings, StartReport& report) {
    const Ticker waiting(
        "report of the start", {}, [] { return kReportPeriod; }, [&] { report.at_work("Waiting for your keyring…"); });
    return load_master_key(settings);
}

}  // namespace

void serve(const Settings& settings) {
    platform::set_memory_areas(kMemoryAreas);
    const auto descriptors = platform::raise_descriptor_limit();
    ::signal(SIGPIPE, SIG_IGN);
    start_logging(settings);
    check_port(settings.port);
    check_public_address(settings.public_base_url);
    refuse_unknown_rights(settings);

    StartReport report(settings.ready_descriptor);
    const auto master_key = wait_for_master_key(settings, report);
    check_master_key(master_key);
    // A start that is refused makes no workspace.
    auto tokens = read_tokens(settings.local);
    const auto data_folder_lock = lock_data_folder(settings.data_dir, report);
    keep_others_out(settings.data_dir);
    ServerState state(settings, master_key, [&] { report.at_work("Bringing your data up to date…"); });
    state.service_digest = sha256(tokens.service);
    state.admin_digest = tokens.admin;
    state.provision_digest = tokens.provision;
    if (settings.local) state.registry.serve_local_workspaces();
    name_unserved_workspaces(state);
    if (settings.local) {
        save_local_owner(state);
        state.link.emplace(GatewayLink::Settings{.data_dir = settings.data_dir,
                                                 .master_key = master_key,
                                                 .service_token = std::move(tokens.service),
                                                 .address = settings.account_service,
                                                 .relay = settings.relay,
                                                 .open = settings.open},
                           state.http, state.stop.token());
    }
    recover_extensions_at_start(state.registry.default_store());

    // Until here a signal ends the process at once, also while it waits for the key.
    const StopSignals stop_signals;
    const auto parent_watch = watch_parent(settings.parent, state.stop.token());
    state.telemetry.start();
    if (settings.local) {
        BrowserPage::remove_abandoned();
        const auto companion = companion_extension_install(settings.companion);
        spdlog::info("companion: extension folder {}", companion.value_or("none").string());
    }

    const McpEndpoint mcp(state);
    Router router(state, all_routes(mcp));
    // A quarter of the descriptors stays free for databases, files and outbound requests, however many callers come.
    // A caller takes up to four: their connection, a request's body on the disk, and a database with its journal.
    const net::Server::Options listening{
        .address = settings.address, .port = settings.port, .most_connections = (descriptors - descriptors / 4) / 4};
    net::Server server(listening, state.pool, [&](const net::Request& head) { return router.plan(head); });
    spdlog::info("tavro-core listening on {}", settings.port);
    report.listening();
    if (state.link) state.link->start(server.port());

    const auto every = [&](std::chrono::milliseconds period, const char* name, std::function<void()> work) {
        return Ticker(
            name, state.stop.token(), [period] { return period; }, std::move(work));
    };
    const auto in_each_workspace = [&](auto work) {
        return [&state, work] {
            for (Store* store : state.registry.list()) work(*store);
        };
    };
    const auto schedules_and_backups =
        every(kSchedulePeriod, "schedules and daily backups", [&] { schedules_backups_tick(state); });
    // Finds the rows that no tool call announced, such as those of a connector's run.
    const auto meaning_watcher = every(kMeaningWatchPeriod, "search by meaning",
                                       in_each_workspace([&](Store& store) { state.indexers.watch(store); }));
    const auto first_checks = every(kFirstCheckPeriod, "first checks of the policies",
                                    in_each_workspace([&](Store& store) { state.first_checks.begin(store); }));
    const auto tidying = every(kTidyPeriod, "tidying of memory", [&] { tidy_memory(state); });
    const auto old_rows = every(kOldRowsPeriod, "old rows of persisted views", in_each_workspace(delete_unread_tables));
    const auto journals =
        every(kJournalPeriod, "journals", in_each_workspace([](Store& store) { store.fold_journal(); }));
    const auto writeback = every(settings.writeback_tick, "write-back",
                                 in_each_workspace([&](Store& store) { state.outbox_sender.tick(store); }));

    stop_signals.wait();
    // The order of a stop is told at ServerState.
    state.stop.raise();
    server.stop();
}

}  // namespace tavro
