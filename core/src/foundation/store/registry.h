#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.h"
#include "base/json.h"
#include "store/store.h"

namespace tavro {

// The fixed identity of the person who owns a local installation.
inline constexpr std::string_view kLocalOwner = "owner@local.tavro";

// 1 to 41 of a-z, 0-9, "-" and "_"; the first a letter or a digit.
bool valid_workspace_name(std::string_view name);

// Which names are workspaces of this server, and their open stores. A store is opened on first use and lives as long as
// the registry. The default workspace's database records the others.
class WorkspaceRegistry {
  public:
    // Opens the default workspace.
    WorkspaceRegistry(std::filesystem::path data_dir, std::string master_key, std::string default_workspace,
                      StoreHooks hooks = {});

    Store& default_store() const { return default_store_; }
    const std::string& default_workspace() const { return default_workspace_; }

    // Refuses a name that is neither the default workspace nor provisioned.
    Store& workspace(std::string_view name);

    // The default workspace first, then the provisioned ones by name. Never fails: one that does not open
    // is left out, and so are all provisioned ones when their list cannot be read.
    std::vector<Store*> list();

    // The workspaces that lie in the data folder although the default one does not record them. After its return to an
    // older copy these are the ones that were made since.
    std::vector<std::string> unserved();

    // Creates the workspace, or finds it, and gives the owner (unless empty) all rights in it.
    Json provision(std::string_view name, std::string_view owner);

    // The name of the workspace that a slug of the desktop application means, whether or not there is one; that of the
    // default workspace for an empty slug. One that lies in the data folder is served from then on.
    std::string local_workspace(std::string_view slug);
    Json create_local_workspace(std::string_view slug);
    // Whether that workspace lies on this machine.
    bool has_local_workspace(std::string_view slug);
    // Serves the desktop application's workspaces that the default one does not record, as when another one has become
    // the default.
    void serve_local_workspaces();

    // The name of the workspace that the desktop application's window shows, or showed last; that of the default one
    // where there was no window yet. It may lie on another machine.
    std::string shown_workspace() const;
    void save_shown_workspace(std::string_view name);

    // What people call the workspace: the name that they gave it in the desktop application, or its slug where none is
    // known. One that the application did not make is called by its own name.
    std::string called(std::string_view name);
    // The name of the workspace that people call so, or whose slug this is; as `local_workspace` gives it. Fails when
    // the text means several. The name itself always means its workspace, so it tells these apart.
    std::string workspace_called(std::string_view text);
    // Takes the names from a list of the account's workspaces, of which each has `slug` and `name`. Those of earlier
    // lists stay, since several accounts may share the machine.
    void keep_given_names(const Json& list);

  private:
    Store& open(std::string_view name);
    bool is_recorded(std::string_view name);
    void record_local_workspace(std::string_view slug, std::string_view name);
    // The names that people gave, by slug.
    Json given_names() const;
    // The caller holds the mutex.
    void log_once(const std::string& failure);

    const std::filesystem::path data_dir_;
    const std::string master_key_;
    const std::string default_workspace_;
    const StoreHooks hooks_;
    const Digest names_key_;
    std::mutex names_mutex_;
    // Held for the whole of a first open, so that no workspace is opened twice.
    std::mutex mutex_;
    std::map<std::string, std::unique_ptr<Store>, std::less<>> stores_;
    std::set<std::string> logged_failures_;
    Store& default_store_;
};

}  // namespace tavro
