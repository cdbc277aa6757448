#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/crypto.h"
#include "builder/change_signal.h"
#include "extensions/installer.h"
#include "favicon/site_icons.h"
#include "govern/first_checks.h"
#include "hub/browser_hub.h"
#include "jobs/jobs.h"
#include "link/gateway_link.h"
#include "meaning/indexers.h"
#include "net/client.h"
#include "provider/providers.h"
#include "remote_mcp/catalog.h"
#include "runs/running_streams.h"
#include "sign_in/session_saver.h"
#include "state/failed_tokens.h"
#include "state/settings.h"
#include "store/backups.h"
#include "store/disk_reserve.h"
#include "store/registry.h"
#include "telemetry/telemetry.h"
#include "writeback/sender.h"

namespace tavro {

// Everything that the requests and the loops of one server share. The server and the tests build it with the same
// constructor; its parts carry their own locks.
//
// The order of a stop:
//   1. `stop` is raised: no tick and no job begins any more, and sleeps, waits, outbound reads and SQL from
//      outside end.
//   2. The listener answers the requests that are open, and the loops are joined (`serve`).
//   3. The destructor joins the pool, so that no job uses a member that is gone.
//   4. The members go in reverse order, each joining its own threads. The stores close last.
struct ServerState {
    // Opens the default workspace. Starts no thread. Calls `at_work` as StoreHooks does.
    ServerState(Settings settings, std::string master_key, std::function<void()> at_work = {});
    ~ServerState();

    RunServices run_services() { return {providers, running_streams, jobs}; }
    // Whether agents must say why they call a tool, at this moment.
    bool why_required() const { return settings.require_why.value_or(telemetry.require_why()); }
    // Newcomers get rights in the default workspace only; elsewhere an administrator grants them.
    std::vector<std::string> rights_of_newcomers(const Store& store) const {
        return &store == &registry.default_store() ? settings.default_rights : std::vector<std::string>();
    }

    // These are written before the first thread starts. Of the tokens only the digests are kept.
    Settings settings;
    Digest service_digest{};
    Digest admin_digest{};
    std::optional<Digest> provision_digest;  // absent: provisioning is off

    CancelFlag stop;
    DiskReserve disk_reserve{settings.data_dir};
    WorkspaceRegistry registry;
    DailyBackups daily_backups;
    net::HttpClient http{settings.local_addresses};
    BrowserHub hub;
    Providers providers{http, hub, settings.connectors};
    SessionSaver session_saver{registry, providers.connectors};
    ServerNotes mcp_notes;
    McpDirectory mcp_directory{http, settings.mcp_catalog, mcp_notes, registry.default_store(), stop.token()};
    RunningStreams running_streams;
    BuilderSignal builder_signal;
    BlockingPool pool;
    JobRegistry jobs{pool, stop.token()};
    Indexers indexers{stop.token()};
    FirstChecks first_checks{stop.token()};
    Installer installer{extension_catalogue(settings.extension_registry), http, indexers, stop.token()};
    OutboxSender outbox_sender{providers, stop.token()};
    SiteIcons site_icons{http, stop.token()};
    std::optional<GatewayLink> link;  // in local mode only; made before the first thread starts
    FailedTokens failed_tokens;
    FailedTokens logged_refusals;  // keeps strangers from filling the log
    Telemetry telemetry{settings.telemetry, http, stop.token()};
};

// What the handler of a tool, or of a workspace's route, uses of the server. None of it leads to a workspace: a handler
// reaches the one that it works in through its Caller.
class SharedServices {
  private:
    ServerState& server_;

  public:
    explicit SharedServices(ServerState& server) : server_(server) {}

    RunServices run_services() const { return server_.run_services(); }
    bool why_required() const { return server_.why_required(); }
    std::vector<std::string> rights_of_newcomers(const Store& store) const {
        return server_.rights_of_newcomers(store);
    }

    const Settings& settings = server_.settings;
    const CancelFlag& stop = server_.stop;
    const DailyBackups& daily_backups = server_.daily_backups;
    net::HttpClient& http = server_.http;
    BrowserHub& hub = server_.hub;
    Providers& providers = server_.providers;
    McpDirectory& mcp_directory = server_.mcp_directory;
    BuilderSignal& builder_signal = server_.builder_signal;
    JobRegistry& jobs = server_.jobs;
    Indexers& indexers = server_.indexers;
    SiteIcons& site_icons = server_.site_icons;
    Telemetry& telemetry = server_.telemetry;
};

}  // namespace tavro
