#include "connections/made_for.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "connections/read_identity.h"
#include "outbox/sending.h"
#include "outbox/set_aside.h"

namespace tavro {

namespace {

struct Source {
    SourceIdentity identity;
    std::string address;

    // Nobody is signed in, or the service does not tell who is.
    bool has_known_account() const { return identity.account != std::string(1, kNobodyNamed); }
};

std::string text_of(const Source& source) {
    return json_text(Json::array({source.identity.place, source.identity.account, source.address}));
}

Source source_in(std::string_view text) {
    auto parts = stored_text_list(text);
    parts.resize(3);
    return {{std::move(parts[0]), std::move(parts[1])}, std::move(parts[2])};
}

// An entry of an earlier build notes nothing. What is not known of its source is that of today.
bool is_noted_in_part(std::string_view noted, std::string_view now) {
    if (noted.empty()) return true;
    const auto then = source_in(noted), today = source_in(now);
    return !then.has_known_account() && today.has_known_account() && then.identity.place == today.identity.place;
}

struct ChangesOfSource {
    OutboxSource source;
    std::string now;  // what a change notes that is made today
    bool is_noted_in_part;
};

// Absent while there is no such connector, which leads nowhere.
std::optional<std::string> made_for_now(const Store& store, db::Connection& db, std::string_view connector,
                                        std::string_view connection) {
    const auto found = find_connector(db, connector);
    if (!found || found->spec.is_null()) return std::nullopt;
    return made_for(store, read_connection(db, connector, connection));
}

// Those that need something done. What is set aside comes first, since it makes room in its rows for what goes on.
std::vector<ChangesOfSource> misdirected_changes(const Store& store, db::Connection& db) {
    std::vector<ChangesOfSource> found;
    for (auto& source : sources_of_waiting_changes(db)) {
        const auto now = made_for_now(store, db, source.connector, source.connection);
        if (!now) continue;
        const bool is_in_part = !source.is_aside && is_noted_in_part(source.made_for, *now);
        const bool is_misdirected =
            source.is_aside ? source.made_for == *now : is_in_part || is_made_for_another(source.made_for, *now);
        if (is_misdirected) found.push_back({std::move(source), *now, is_in_part});
    }
    std::ranges::stable_partition(found, [](const auto& changes) { return !changes.source.is_aside; });
    return found;
}

}  // namespace

std::string made_for(const Store& store, const ConnectionSnapshot& snapshot) {
    Source source{source_identity(store, snapshot), snapshot.spec().base_url.value_or("")};
    auto& account = source.identity.account;
    if (account.empty() || account.starts_with(kNobodyNamed) ||
        !missing_secrets(snapshot.spec(), snapshot.secrets).empty())
        account = kNobodyNamed;
    return text_of(source);
}

bool is_made_for_another(std::string_view noted, std::string_view now) {
    return !noted.empty() && is_other_source(source_in(noted).identity, source_in(now).identity);
}

bool has_left_its_source(const Store& store, db::Connection& db, const OutboxEntry& entry) {
    const auto now = made_for_now(store, db, entry.connector, entry.connection);
    return now && is_made_for_another(entry.made_for, *now);
}

std::string set_aside_text(std::string_view noted, std::string_view now) {
    const auto then = source_in(noted), today = source_in(now);
    if (then.address == today.address)
        return fmt::format("set aside when its connection got another key, account or company at {}", then.address);
    return fmt::format("set aside when its connection moved from {} to {}", then.address, today.address);
}

void set_aside_changes_for_others(Store& store) {
    if (misdirected_changes(store, *store_reader(store)).empty()) return;
    with_writer(store, kWritebackSender, [&](db::Connection& db) { set_aside_changes_for_others(store, db); });
}

void set_aside_changes_for_others(const Store& store, db::Connection& db) {
    for (const auto& [source, now, is_noted_in_part] : misdirected_changes(store, db)) {
        if (source.is_aside)
            resume_changes(db, source);
        else if (is_noted_in_part)
            note_source_of_changes(db, source, now);
        else
            set_aside_changes(db, source, set_aside_text(source.made_for, now));
    }
}

}  // namespace tavro
