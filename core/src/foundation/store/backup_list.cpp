#include "store/backup_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <set>

#include "base/files.h"
#include "base/json_view.h"
#include "base/text.h"
#include "base/time.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

fs::path list_file(const Store& store) {
    const auto folder = backup_folder(store);
    return folder.parent_path() / fmt::format(".{}.list", folder.filename().string());
}

std::set<std::string> names_in(const fs::path& folder) {
    std::set<std::string> names;
    std::error_code error;
    for (fs::directory_iterator it(folder, error), end; !error && it != end; it.increment(error))
        names.insert(clean_utf8(it->path().filename().string()));
    return names;
}

std::string time_in(const std::string& name) { return name.substr(name.rfind('-') + 1); }

std::vector<Backup> read_list(const Store& store) {
    std::vector<Backup> copies;
    const Json list = parse_json(read_if_present(list_file(store)).value_or("")).value_or(nullptr);
    for (const JsonView copy : JsonView(list).list("copies")) {
        const std::chrono::seconds time(copy.count("uptime"));
        copies.push_back({copy.text("name"), platform::Uptime{copy.text("run"), time}});
        if (!copy.has("run")) copies.back().made.reset();
    }
    return copies;
}

}  // namespace

fs::path backup_folder(const Store& store) { return store.data_dir() / "backups" / store.workspace(); }

std::string backup_time_text(Clock::time_point time) {
    const auto millis = std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count() % 1000;
    auto text = utc_text(time);
    std::erase_if(text, [](char c) { return c == '-' || c == ':'; });
    text[8] = 'T';
    return fmt::format("{}{:03}", text, millis);
}

std::vector<Backup> list_backups(const Store& store) {
    auto unlisted = names_in(backup_folder(store));
    auto copies = read_list(store);
    std::erase_if(copies, [&](const Backup& copy) { return unlisted.erase(copy.name) == 0; });

    std::vector<std::pair<std::string, std::string>> by_time;
    const auto now = backup_time_text(Clock::now());
    for (const auto& name : unlisted) by_time.emplace_back(time_in(name) > now ? "" : time_in(name), name);
    std::ranges::sort(by_time);
    for (auto& [time, name] : by_time | std::views::reverse) {
        const auto earlier = std::find_if(copies.rbegin(), copies.rend(),
                                          [&](const Backup& copy) { return time_in(copy.name) <= time; });
        copies.insert(earlier.base(), {std::move(name)});
    }
    return copies;
}

void list_next_backup(const Store& store, const std::string& name) {
    auto copies = list_backups(store);
    copies.push_back({name, platform::uptime()});
    Json list = Json::array();
    for (const auto& copy : copies) {
        list.push_back({{"name", copy.name}});
        if (!copy.made) continue;
        list.back()["run"] = copy.made->run;
        list.back()["uptime"] = copy.made->time.count();
    }
    write_file(list_file(store), json_text({{"copies", std::move(list)}}));
}

}  // namespace tavro
