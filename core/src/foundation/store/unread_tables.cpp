#include "store/unread_tables.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <chrono>

#include "base/crypto.h"
#include "db/limits.h"
#include "db/setting.h"
#include "db/sql.h"

namespace tavro {

namespace {

// Somebody who waits gets the writer after the shorter time. The longer one lets records of reads in, and keeps the
// journal short.
constexpr std::chrono::milliseconds kShortTurn{5}, kLongTurn{100};
// So few rows are dropped at once. A new name may take longer, because SQLite reads all definitions for it.
constexpr std::int64_t kFewRows = 50'000;
constexpr int kRowsInAStep = 100;
constexpr std::size_t kNameBytes = 8;

std::string new_name() { return std::string(kUnreadTablePrefix) + random_hex(kNameBytes); }

using IsOver = std::function<bool()>;

// Runs the work in one transaction after another, until it says that nothing is left.
void write_in_turns(Store& store, const std::stop_token& cancel,
                    const std::function<bool(db::Connection&, const IsOver&)>& work) {
    for (bool is_left = true; is_left;) {
        WriterLock writer(store, "system");
        const auto begin = std::chrono::steady_clock::now();
        const IsOver is_over = [&] {
            const auto taken = std::chrono::steady_clock::now() - begin;
            return taken > kLongTurn || (taken > kShortTurn && writer.wanted());
        };
        is_left = db::within_limits(
            writer.db(), db::kLongTime,
            [&] { return in_one_transaction(writer, [&](db::Connection& db) { return work(db, is_over); }); }, cancel);
    }
}

// A view that does not compile any more would forbid the new name, if SQLite looked for uses of the old one.
void rename_table(db::Connection& writer, const std::string& table, const std::string& name) {
    const db::Setting looks_for_no_uses(writer, "legacy_alter_table", "ON", "OFF");
    writer.run(fmt::format("ALTER TABLE {} RENAME TO {}", sql::ident(table), sql::ident(name)));
}

void delete_in_turns(Store& store, const std::string& table) {
    const auto name = sql::ident(table);
    const auto some_rows =
        fmt::format("DELETE FROM {0} WHERE rowid<(SELECT min(rowid) FROM {0})+{1}", name, kRowsInAStep);
    write_in_turns(store, {}, [&](db::Connection& writer, const IsOver& is_over) {
        // It may have taken its place, or its transaction was undone.
        if (!sql::table_exists(writer, table)) return false;
        const db::WithoutOverwriting quickly(writer);
        while (writer.run(some_rows) > 0)
            if (is_over()) return true;
        writer.run("DROP TABLE " + name);
        return false;
    });
}

}  // namespace

UnreadTable::UnreadTable(Store& store, const std::function<void(db::Connection&, const std::string&)>& create)
    : store_(store), name_(new_name()) {
    with_writer(store, "system", [&](db::Connection& writer) { create(writer, name_); });
}

void UnreadTable::fill(RowBuffer& rows, const std::stop_token& cancel) {
    write_in_turns(store_, cancel, [&](db::Connection& writer, const IsOver& is_over) {
        return rows.write_into(writer, name_, is_over);
    });
}

void UnreadTable::take_place(db::Connection& writer, const std::string& table) const {
    rename_table(writer, name_, table);
}

void discard_table(Store& store, db::Connection& writer, const std::string& table) {
    if (!sql::table_exists(writer, table)) return;
    if (writer.count("SELECT max(rowid) FROM " + sql::ident(table)) <= kFewRows) {
        const db::WithoutOverwriting quickly(writer);
        writer.run("DROP TABLE " + sql::ident(table));
        return;
    }
    const auto name = new_name();
    rename_table(writer, table, name);
    store.discard_unread(name);
}

void delete_unread_tables(Store& store) {
    for (const auto& table : store.take_discarded()) {
        try {
            delete_in_turns(store, table);
        } catch (const std::exception& error) {
            store.discard_unread(table);
            spdlog::warn("old rows of a persisted view in '{}' stay for now: {}", store.workspace(), error.what());
        }
    }
}

}  // namespace tavro
