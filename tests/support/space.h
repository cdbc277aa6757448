#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>

#include "store/people.h"
#include "store/store.h"

namespace tavro::test {

inline constexpr const char* kMasterKey = "00112233445566778899aabbccddeeff00112233445566778899aabbccddeeff";

// A folder that goes with the test.
class TempFolder {
  public:
    TempFolder() {
        std::string pattern = (std::filesystem::temp_directory_path() / "tavro-test-XXXXXX").string();
        path_ = ::mkdtemp(pattern.data());
    }
    ~TempFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::filesystem::path& path() const { return path_; }

  private:
    std::filesystem::path path_;
};

// A workspace, and what a test does in it past every guard.
struct Workspace {
    explicit Workspace(Store& store) : store(store) {}

    Store& store;
    operator Store&() const { return store; }

    void execute(const std::string& sql) const {
        with_writer(store, "system", [&](db::Connection& db) { db.batch(sql); });
    }
    // The rows of a query: values apart by ",", rows by " ".
    std::string rows(std::string_view sql) const {
        std::string text;
        auto db = store_reader(store);
        for (auto& row : db->query(sql)) {
            for (int i = 0; i < row.columns(); ++i)
                text += (i > 0 ? "," : text.empty() ? "" : " ") + row.maybe_text(i).value_or("null");
        }
        return text;
    }

    void join_team(std::string_view team, std::string_view email) const {
        with_writer(store, "system", [&](db::Connection& db) {
            db.run("INSERT OR IGNORE INTO _tavro_team_members(team,email) VALUES(?,?)", team, email);
        });
    }
    // In force as soon as it is written, in place of its earlier version.
    void policy(std::string_view name, std::string_view kind, std::string_view principal, std::string_view spec) const {
        with_writer(store, "system", [&](db::Connection& db) {
            db.run("INSERT OR REPLACE INTO _tavro_policies(name,kind,principal,active_version) VALUES(?,?,?,1)", name,
                   kind, principal);
            db.run(
                "INSERT OR REPLACE INTO _tavro_policy_versions(name,version,text,spec,status) "
                "VALUES(?,1,'',?,'active')",
                name, spec);
        });
    }
};

// A real encrypted store in a folder of its own.
struct StoreInFolder {
    explicit StoreInFolder(StoreHooks hooks) : own_store(folder.path(), "default", kMasterKey, std::move(hooks)) {}

    TempFolder folder;
    Store own_store;
};

// A workspace without a server.
struct Space : StoreInFolder, Workspace {
    explicit Space(StoreHooks hooks = {}) : StoreInFolder(std::move(hooks)), Workspace(own_store) {}
};

// A person with these rights, who need not be stored.
inline Person person(std::set<std::string> rights, std::vector<std::string> hidden = {}) {
    return {.email = "ana@example.com", .hidden = std::move(hidden), .client = "unknown", .rights = std::move(rights)};
}
inline Person full_person() { return person({kRights.begin(), kRights.end()}); }

// The text of the error that the call ends with; empty when it succeeds.
template <typename Call>
std::string error_of(Call&& call) {
    try {
        call();
    } catch (const Error& error) {
        return error.what();
    }
    return {};
}

}  // namespace tavro::test
