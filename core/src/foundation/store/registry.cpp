#include "store/registry.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/files.h"
#include "base/json_view.h"
#include "base/sealed_box.h"
#include "base/text.h"
#include "store/backups.h"
#include "store/layout.h"
#include "store/people.h"

namespace tavro {

namespace {

bool valid_name(std::string_view name, std::size_t longest, std::string_view marks) {
    return !name.empty() && name.size() <= longest && is_lower_or_digit(name[0]) && only_lower_alnum_or(name, marks);
}

// Its data may have been lost, or lie in another folder.
void warn_of_older_copies(const Store& store) {
    if (const auto backup = keep_last_backup(store))
        spdlog::warn("workspace '{}' was missing and begins empty, but there are copies of it in {}. The newest is {}",
                     store.workspace(), backup_folder(store).string(), *backup);
}

// Not in the default workspace, which no window shows.
constexpr const char* kShownFile = "shown-workspace";

// {slug: name}, sealed under the master key. People gave these names to what lies in the data folder, whichever
// workspace is the default one and whichever copy it came from.
constexpr const char* kGivenNamesFile = "workspace-names";

// A longer one would fill the pages that show it, and the requests that agents get from them.
constexpr std::size_t kLongestGivenName = 200;

// The desktop application's workspaces have names of their own, which are made from their slugs.
constexpr std::string_view kLocalPrefix = "w_";

// Slugs have hyphens where these names have underscores. Both are swapped, so that no two texts lead to one workspace.
std::string with_marks_swapped(std::string_view text) {
    std::string swapped(text);
    for (char& c : swapped)
        if (c == '-' || c == '_') c = c == '-' ? '_' : '-';
    return swapped;
}

std::string name_of_slug(std::string_view slug) { return std::string(kLocalPrefix) + with_marks_swapped(slug); }

// Absent for a workspace that the desktop application did not make.
std::optional<std::string> slug_of_name(std::string_view name) {
    if (!name.starts_with(kLocalPrefix)) return std::nullopt;
    return with_marks_swapped(name.substr(kLocalPrefix.size()));
}

// What people call the workspace of a slug.
std::string called_by(const Json& given_names, const std::string& slug) {
    return JsonView(given_names).maybe_text(slug).value_or(slug);
}

Error not_served(std::string_view name, const Json& given_names) {
    if (const auto slug = slug_of_name(name))
        return Error(fmt::format("there is no workspace '{}' on this machine", called_by(given_names, *slug)));
    if (!valid_workspace_name(name)) return Error("workspace name: a-z, 0-9, - and _");
    return Error(fmt::format("workspace '{}' is not provisioned on this server", name));
}

}  // namespace

bool valid_workspace_name(std::string_view name) { return valid_name(name, 41, "-_"); }

WorkspaceRegistry::WorkspaceRegistry(std::filesystem::path data_dir, std::string master_key,
                                     std::string default_workspace, StoreHooks hooks)
    : data_dir_(std::move(data_dir)),
      master_key_(std::move(master_key)),
      default_workspace_(std::move(default_workspace)),
      hooks_(std::move(hooks)),
      names_key_(hmac_sha256(master_key_, "tavro-workspace-names-v1")),
      default_store_(open(default_workspace_)) {}

Store& WorkspaceRegistry::open(std::string_view name) {
    std::lock_guard lock(mutex_);
    if (const auto found = stores_.find(name); found != stores_.end()) return *found->second;
    try {
        const std::string workspace(name);
        const bool is_new = !workspace_exists(data_dir_, workspace);
        auto store = std::make_unique<Store>(data_dir_, workspace, master_key_, hooks_);
        if (is_new) warn_of_older_copies(*store);
        return *stores_.emplace(name, std::move(store)).first->second;
    } catch (const Error& error) {
        // Several callers treat such a workspace as an unknown one. A failure of the default one ends the start.
        if (name != default_workspace_)
            log_once(fmt::format("workspace '{}' is neither served nor backed up: {}", name, error.what()));
        throw;
    }
}

// The write-back loop lists the workspaces every second, and would fill the log with one lasting failure.
void WorkspaceRegistry::log_once(const std::string& failure) {
    if (logged_failures_.insert(failure).second) spdlog::error("{}", failure);
}

bool WorkspaceRegistry::is_recorded(std::string_view name) {
    return store_reader(default_store_)->count("SELECT count(*) FROM _tavro_workspaces WHERE name=?", name) > 0;
}

Store& WorkspaceRegistry::workspace(std::string_view name) {
    if (name == default_workspace_) return default_store_;
    if (!valid_workspace_name(name) || !is_recorded(name)) throw not_served(name, given_names());
    return open(name);
}

std::vector<Store*> WorkspaceRegistry::list() {
    std::vector<std::string> names{default_workspace_};
    try {
        // The default workspace may have been provisioned too.
        std::ranges::move(
            store_reader(default_store_)
                ->texts("SELECT name FROM _tavro_workspaces WHERE name<>? ORDER BY name", default_workspace_),
            std::back_inserter(names));
    } catch (const Error& error) {
        // The default workspace still needs its schedules, its write-back and its backups.
        const std::lock_guard lock(mutex_);
        log_once(fmt::format("the provisioned workspaces cannot be listed: {}", error.what()));
    }
    std::vector<Store*> stores;
    for (const auto& name : names) {
        try {
            stores.push_back(&open(name));
        } catch (const Error&) {
            // One damaged workspace must not keep the others from being served and saved. open() has logged why.
        }
    }
    return stores;
}

std::vector<std::string> WorkspaceRegistry::unserved() {
    auto names = stored_workspaces(data_dir_, master_key_);
    std::erase_if(names, [&](const auto& name) { return name == default_workspace_ || is_recorded(name); });
    return names;
}

Json WorkspaceRegistry::provision(std::string_view name, std::string_view owner) {
    if (!valid_workspace_name(name)) throw Error("workspace name: a-z, 0-9, - and _ (41 characters at most)");
    with_writer(default_store_, "system", [&](db::Connection& db) {
        db.run("INSERT OR IGNORE INTO _tavro_workspaces(name, owner) VALUES(?,?)", name, owner);
    });
    Store& store = workspace(name);
    if (!owner.empty()) person_grant(store, owner, std::vector<std::string>(kRights.begin(), kRights.end()));
    return {{"workspace", name}, {"owner", owner}, {"encrypted_at_rest", store.encrypted_at_rest()}};
}

// A request works in the workspace that it names, or fails: one that fell back to another would show or change the
// wrong organisation's data. The default workspace, which the window never lists, keeps only what all of them share.
// (Registry.ASlugLeadsToItsOwnWorkspaceOrToNone)
std::string WorkspaceRegistry::local_workspace(std::string_view slug) {
    if (slug.empty()) return default_workspace_;
    {
        auto db = store_reader(default_store_);
        if (auto name = db->find<std::string>("SELECT space FROM _tavro_local_workspaces WHERE slug=?", slug))
            return std::move(*name);
    }
    auto name = name_of_slug(slug);
    if (valid_workspace_name(name) && workspace_exists(data_dir_, name)) record_local_workspace(slug, name);
    return name;
}

void WorkspaceRegistry::record_local_workspace(std::string_view slug, std::string_view name) {
    with_writer(default_store_, "system", [&](db::Connection& db) {
        db.run("INSERT OR IGNORE INTO _tavro_workspaces(name, owner) VALUES(?,?)", name, kLocalOwner);
        db.run("INSERT OR IGNORE INTO _tavro_local_workspaces(slug, space) VALUES(?,?)", slug, name);
    });
}

Json WorkspaceRegistry::create_local_workspace(std::string_view slug) {
    if (!valid_name(slug, 39, "-")) throw Error("workspace slug: a-z, 0-9 and - (39 characters at most)");
    const auto name = name_of_slug(slug);
    record_local_workspace(slug, name);
    const auto made = provision(name, kLocalOwner);
    return {{"slug", slug}, {"space", name}, {"encrypted_at_rest", made["encrypted_at_rest"]}};
}

bool WorkspaceRegistry::has_local_workspace(std::string_view slug) {
    const auto name = local_workspace(slug);
    return valid_workspace_name(name) && workspace_exists(data_dir_, name);
}

void WorkspaceRegistry::serve_local_workspaces() {
    for (const auto& name : unserved())
        if (const auto slug = slug_of_name(name)) local_workspace(*slug);
}

std::string WorkspaceRegistry::shown_workspace() const {
    return read_if_present(data_dir_ / kShownFile).value_or(default_workspace_);
}

void WorkspaceRegistry::save_shown_workspace(std::string_view name) { write_file(data_dir_ / kShownFile, name); }

Json WorkspaceRegistry::given_names() const {
    const auto text = sealed_box::open(names_key_, read_if_present(data_dir_ / kGivenNamesFile).value_or(""));
    return parse_json(text.value_or("")).value_or(Json::object());
}

void WorkspaceRegistry::keep_given_names(const Json& list) try {
    const std::lock_guard lock(names_mutex_);
    const auto before = given_names();
    auto names = before;
    for (const JsonView workspace : list)
        if (const auto name = workspace.text("name"); !name.empty() && char_count(name) <= kLongestGivenName)
            names[workspace.text("slug")] = name;
    if (names != before) write_file(data_dir_ / kGivenNamesFile, sealed_box::seal(names_key_, json_text(names)));
} catch (const Error& error) {
    // Whoever asked for the list works on with it, and the next one brings the names again.
    spdlog::warn("the names of the workspaces are not kept: {}", error.what());
}

std::string WorkspaceRegistry::called(std::string_view name) {
    auto db = store_reader(default_store_);
    const auto slug = db->find<std::string>("SELECT slug FROM _tavro_local_workspaces WHERE space=?", name);
    return slug ? called_by(given_names(), *slug) : std::string(name);
}

std::string WorkspaceRegistry::workspace_called(std::string_view text) {
    if (text == default_workspace_) return default_workspace_;
    const auto names = given_names();
    std::vector<std::string> found;
    {
        auto db = store_reader(default_store_);
        for (auto& row : db->query("SELECT slug, space FROM _tavro_local_workspaces ORDER BY slug")) {
            if (row.view(1) == text) return row.text(1);
            if (row.view(0) == text || JsonView(names).maybe_text(row.view(0)) == text) found.push_back(row.text(1));
        }
    }
    if (found.empty()) return local_workspace(text);
    if (found.size() == 1) return found.front();
    throw Error(fmt::format("several workspaces on this machine are called '{}': name the one that you mean as {}",
                            text, join(found, " or ")));
}

}  // namespace tavro
