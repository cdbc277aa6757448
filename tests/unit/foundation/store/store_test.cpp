/*
 * Runs the store against real files in temporary folders: how it picks a layout, checks the master
 * key, shares one writer, lends readers and copes with files of earlier releases. Tests that care
 * about the path, the workspace name or the key construct a Store on a TempFolder; the others take
 * a Space and use its store. Writes name an actor and go through with_writer, with_synced_writer
 * or a WriterLock, reads through store_reader. Failures are compared as text by error_of, which
 * gives an empty text when nothing was thrown. Several tests open the same files twice, because
 * the behaviour in question belongs to the opening.
 */
#include "store/store.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <future>
#include <optional>
#include <set>
#include <thread>

#include "base/crypto.h"
#include "store/layout.h"
#include "store/schema.h"
#include "support/counted_syncs.h"
#include "support/eventually.h"
#include "support/full_disk.h"
#include "support/space.h"

namespace tavro {
namespace {

using test::CountedSyncs;
using test::error_of;
using test::kMasterKey;
using test::Space;
using test::TempFolder;

TEST(Store, TheMasterKeyChoosesTheLayout) {
    TempFolder folder;
    const auto ws = folder.path() / "ws";
    // 31 characters are one too few. The refusal has to come before any folder is made, which the
    // next check relies on.
    EXPECT_EQ(error_of([&] { Store(folder.path(), "a", std::string(31, 'k')); }),
              "TAVRO_MASTER_KEY must be at least 32 characters");
    EXPECT_FALSE(std::filesystem::exists(ws));

    // Long enough to be accepted, but a text key leads to the single file ws/b.db, while
    // kMasterKey leads to a folder with warehouse.db.
    const std::string text_key(40, 'a');
    EXPECT_EQ(Store(folder.path(), "a", kMasterKey).file(), ws / "a" / "warehouse.db");
    // Blanks and line ends around a key do not count: this opens the file that the line above
    // created.
    EXPECT_EQ(Store(folder.path(), "a", std::string(" ") + kMasterKey + "\n").file(), ws / "a" / "warehouse.db");

    const TempFolder other;
    EXPECT_EQ(Store(other.path(), "b", text_key).file(), other.path() / "ws/b.db");
    // An existing single file keeps its layout, whatever the key looks like.
    EXPECT_EQ(error_of([&] { Store(other.path(), "b", kMasterKey); }),
              "the space does not open: wrong master key, or altered file");
    EXPECT_EQ(Store(other.path(), "b", text_key).file(), other.path() / "ws/b.db");
}

// The set sorts the paths, since a directory iterator promises no order and two listings are
// compared as text. Only names are listed, so a changed size or content goes unnoticed here.
std::string files_in(const std::filesystem::path& folder) {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) names.insert(entry.path().string());
    return fmt::format("{}", fmt::join(names, " "));
}

TEST(Store, AMistypedKeyIsRefusedAndCreatesNothing) {
    const std::string key = kMasterKey;
    // One character short, one too many, quoted, a first character that is no hex digit, and a
    // wrong first digit. The last one has the form of a right key, so only the stored data can
    // refute it.
    const std::string mistyped[] = {key.substr(1), key + "0", "'" + key + "'", "g" + key.substr(1),
                                    "1" + key.substr(1)};
    TempFolder folder;
    { Store(folder.path(), "a", key); }
    const auto files = files_in(folder.path());
    for (const auto& wrong : mistyped) {
        // The second name has no file on which the key could be tried, so the refusal has to come
        // from what the folder already holds.
        for (const auto* workspace : {"a", "a new one"})
            EXPECT_EQ(error_of([&] { Store(folder.path(), workspace, wrong); }),
                      "the space does not open: wrong master key, or altered file");
        EXPECT_EQ(files_in(folder.path()), files) << wrong;
    }
    // The right key may create the very name that was refused above. It also leaves a second
    // workspace with data, before the file of the first is emptied.
    Store(folder.path(), "a new one", key);
    std::filesystem::resize_file(folder.path() / "ws/a/warehouse.db", 0);
    EXPECT_EQ(error_of([&] { Store(folder.path(), "a", mistyped[4]); }),
              "the space does not open: wrong master key, or altered file")
        << "an empty file would take any key";

    // An earlier release kept the default workspace so where its name was set to an empty text.
    TempFolder nameless;
    { Store(nameless.path(), "", std::string(40, 'x')); }
    EXPECT_EQ(error_of([&] { Store(nameless.path(), "default", std::string(40, 'y')); }),
              "the space does not open: wrong master key, or altered file");
}

// As an earlier release wrote them, which took every name. The key of a file is derived from its workspace's name.
void write_earlier_file(const std::filesystem::path& file, std::string_view name) {
    std::filesystem::create_directories(file.parent_path());
    // The key has to be set before anything touches a page of the file. For "sales/eu" it is the
    // HMAC of "tavro/workspace/1sales/eu" under the decoded master key.
    auto db = db::Connection::writer(file);
    apply_key(db, hex(hmac_sha256(*unhex(kMasterKey), "tavro/workspace/1" + std::string(name))));
    // A first write is what puts encrypted pages on the disk. The table is also the mark by which
    // a test recognises this file.
    db.batch("CREATE TABLE kept(a)");
}

TEST(Store, OpensWhatAnEarlierReleaseKeptUnderAnOddName) {
    TempFolder folder;
    // The data folder lies one level down, so that "../../outside", counted from ws, leaves it and
    // still ends within the temporary folder.
    const auto data = folder.path() / "data", ws = data / "ws";
    // Opening creates a workspace that is missing, so a false answer means that a new, empty one
    // was opened instead of the earlier file.
    const auto holds_table = [&](const char* name) {
        Store store(data, name, kMasterKey);
        return store_reader(store)->count("SELECT count(*) FROM sqlite_master WHERE name='kept'") == 1;
    };
    write_earlier_file(ws / "warehouse.db", "");
    write_earlier_file(ws / "sales/eu/warehouse.db", "sales/eu");
    write_earlier_file(data / "beside/warehouse.db", "../beside");
    write_earlier_file(folder.path() / "outside/warehouse.db", "../../outside");
    EXPECT_TRUE(holds_table("default"));
    EXPECT_TRUE(holds_table("sales/eu"));
    EXPECT_TRUE(holds_table("../beside"));
    // The first has a file, but outside the data folder; the other two have none. An odd name is
    // therefore accepted only for a file that already lies within the data folder.
    for (const auto* name : {"../../outside", "../new", "sales/us"})
        EXPECT_EQ(error_of([&] { holds_table(name); }),
                  fmt::format("'{}' cannot name a workspace, because its data would lie elsewhere", name));
    // The odd names open when asked for but are not listed. This stands before the last check,
    // which creates one more workspace.
    EXPECT_EQ(stored_workspaces(data, kMasterKey), std::vector<std::string>{"default"});
    EXPECT_FALSE(holds_table("a new one"));
}

// Earlier versions began a single file when the key was mistyped.
TEST(Store, EachKeyOpensItsOwnFileWhereTwoLieSideBySide) {
    TempFolder folder;
    const auto ws = folder.path() / "ws";
    const auto mistyped = std::string(kMasterKey).substr(1);
    { Store(folder.path(), "a", kMasterKey); }
    { Store(folder.path() / "second", "a", mistyped); }
    // The single file is made in a folder of its own and moved here, because a wrong key creates
    // nothing beside an existing workspace.
    std::filesystem::rename(folder.path() / "second/ws/a.db", ws / "a.db");
    EXPECT_EQ(Store(folder.path(), "a", kMasterKey).file(), ws / "a" / "warehouse.db");
    EXPECT_EQ(Store(folder.path(), "a", mistyped).file(), ws / "a.db");
    // An empty file fits every key, so it must not win over the folder that the right key opens.
    std::filesystem::resize_file(ws / "a.db", 0);
    EXPECT_EQ(Store(folder.path(), "a", kMasterKey).file(), ws / "a" / "warehouse.db");
}

TEST(Store, AFullDiskIsNotTakenForAWrongKey) {
    TempFolder folder;
    const auto open = [&] { Store(folder.path(), "a", kMasterKey); };
    // Creates the workspace under the same key, so that the second opening can fail only for want
    // of room.
    open();
    const auto error = [&] {
        // Lives just as long as the second opening. The disk has room again before the result is
        // checked.
        const test::FullDisk full(1024);
        return error_of(open);
    }();
    EXPECT_EQ(error, "the space does not open: disk I/O error. Is the disk full?");
}

TEST(Store, TheFileIsEncryptedAndSaysSo) {
    Space space;
    with_writer(space.store, "ana", [](db::Connection& db) { db.run("CREATE TABLE plain_words(a)"); });
    EXPECT_TRUE(space.store.encrypted_at_rest());
    std::ifstream file(space.store.file(), std::ios::binary);
    const std::string bytes((std::istreambuf_iterator<char>(file)), {});
    // Every unencrypted SQLite file begins with these words, and its schema keeps the names of
    // tables as plain text.
    EXPECT_EQ(bytes.find("SQLite format"), bytes.npos);
    EXPECT_EQ(bytes.find("plain_words"), bytes.npos);
}

// The last release knows the kinds by their sentences alone, and may work on the file in between.
TEST(Store, NamesTheKindOfASentenceThatAnEarlierBuildWrote) {
    Space space;
    WriterLock writer(space.store, "ana");
    auto& db = writer.db();
    // Names no error_kind, as a build that does not know the column would, and leaves it to
    // update_schema to fill in.
    const auto insert = [&](const char* status, const std::string& error) {
        db.run(
            "INSERT INTO _tavro_outbox(table_name,op,row_key,payload,idempotency_key,status,error) "
            "VALUES('t','update','','{}','',?,?)",
            status, error);
    };
    const std::string conflict =
        "conflict: the provider changed this record since you last saw it; a person decides (keep yours or take "
        "theirs)";
    insert("failed", conflict);
    insert("cancelled", conflict + " | cancelled by ana");
    insert("cancelled", "cancelled by ana");
    // Begins like a conflict but is not the known sentence, so it gets no kind.
    insert("failed", "conflict: says the provider");
    db.batch(
        "INSERT INTO _tavro_connector_schedule(connector,stream,last_status,paused_reason) VALUES"
        "('crm','a','ok','paused by an administrator'),('crm','b','refused: x','refused: x')");
    // A missing kind shows as "-". The two lists are joined without a blank: in "-person" the dash
    // is the fourth outbox row and "person" the first schedule.
    const auto kinds = [&] {
        return db.find<std::string>("SELECT group_concat(coalesce(error_kind,'-'),' ') FROM _tavro_outbox").value() +
               db.find<std::string>("SELECT group_concat(coalesce(pause,'-'),' ') FROM _tavro_connector_schedule")
                   .value();
    };
    update_schema(db);
    EXPECT_EQ(kinds(), "conflict conflict cancelled -person refused");

    // Rows change while their kinds stay behind. Row 1 loses the conflict sentence, row 4 is
    // cancelled with a text that still matches no known sentence, and neither paused_reason equals
    // its last_status any more, so those kinds have to be cleared.
    db.batch(
        "UPDATE _tavro_outbox SET error='HTTP 400: Ada' WHERE id=1;"
        "UPDATE _tavro_outbox SET status='cancelled', error=error || ' | cancelled by bo' WHERE id=4;"
        "UPDATE _tavro_connector_schedule SET paused_reason='refused: y'");
    update_schema(db);
    EXPECT_EQ(kinds(), "- conflict cancelled -- -");
}

TEST(Store, TheWriterGoesToWhoeverWaitsLongest) {
    Space space;
    // Optional, so that the lock can be given up in the middle of the test, once the other thread
    // is known to wait for it.
    std::optional<WriterLock> first(std::in_place, space.store, "a run");
    auto change = std::async(std::launch::async, [&] {
        with_writer(space.store, "ana", [](db::Connection& db) { db.run("CREATE TABLE notes(id)"); });
    });
    while (!first->wanted()) std::this_thread::yield();
    first.reset();
    // Asks again at once, in competition with the thread that waited. The table notes exists only
    // if that thread had its turn first.
    WriterLock next(space.store, "a run");
    EXPECT_FALSE(next.wanted());
    EXPECT_EQ(next.db().count("SELECT count(*) FROM notes"), 0);
}

TEST(Store, ASyncedCommitIsOnTheDiskAndTheNextOneNeedNotBe) {
    Space space;
    space.execute("CREATE TABLE t(a)");
    std::optional<CountedSyncs> syncs;
    const auto insert = [](db::Connection& db) { db.run("INSERT INTO t VALUES(1)"); };
    // The counter needs the writer's own connection, which is lent only inside the callback. It
    // stays attached for the writes that follow.
    with_writer(space.store, "ana", [&](db::Connection& db) { syncs.emplace(db); });
    with_synced_writer(space.store, "ana", insert);
    // How many syncs a commit takes is SQLite's affair, so one is enough. Taking the count also
    // starts it anew for the next write.
    EXPECT_GE(syncs->take(), 1);
    with_writer(space.store, "ana", insert);
    EXPECT_EQ(syncs->take(), 0);
}

TEST(Store, OpeningAFileThatHasEverythingTakesNoWriteLock) {
    Space space;
    WriterLock writer(space.store, "ana");
    writer.db().batch(
        "CREATE TABLE orders(a); INSERT INTO _tavro_metrics(name, sql) VALUES('sales', 'SELECT sum(a) FROM orders')");
    // This first run has work to do: it derives from the metric's SQL that the question "sales"
    // depends on "orders". Only the second run finds everything in place.
    update_schema(writer.db());
    EXPECT_EQ(writer.db().texts("SELECT kind||object||depends_on FROM _tavro_deps"),
              std::vector<std::string>{"questionsalesorders"});

    // SQLite calls this hook at the end of every transaction that held the write lock.
    bool locked = false;
    // Captures nothing, so that it converts to the plain function pointer SQLite wants; the flag
    // travels through the void pointer.
    const auto note = [](void* flag) {
        *static_cast<bool*>(flag) = true;
        // Any other value would turn the commit into a rollback.
        return 0;
    };
    sqlite3_commit_hook(writer.db().handle(), note, &locked);
    update_schema(writer.db());
    EXPECT_FALSE(locked);
    // The counter-check: an ordinary write does reach the hook, so the silence before it means
    // something.
    writer.db().run("DELETE FROM _tavro_feedback WHERE id=1");
    EXPECT_TRUE(locked);
    // The connection outlives the local flag, so the hook must go first.
    sqlite3_commit_hook(writer.db().handle(), nullptr, nullptr);
}

TEST(Store, AWriteThatReadsFirstWaitsForTheFilesWriteLock) {
    TempFolder folder;
    // Two stores on one file, like two processes: neither knows the other's writer, and only the
    // lock in the file keeps them apart.
    Store store(folder.path(), "a", kMasterKey), other(folder.path(), "a", kMasterKey);
    // The count is read before the insert. In SQLite a transaction that began by reading cannot go
    // on to write once another has committed, and waiting does not help, so the write lock has to
    // be taken at the start.
    const auto read_and_write = [](db::Connection& db) {
        db.run("INSERT INTO _tavro_teams(name) VALUES(?)", db.count("SELECT count(*) FROM _tavro_teams"));
    };
    // Kept outside the callback, because its result comes only after the outer write has ended.
    // Asking for it inside would wait forever.
    std::future<std::string> failure;
    with_writer(other, "system", [&](db::Connection& db) {
        read_and_write(db);
        failure = std::async(std::launch::async,
                             [&] { return error_of([&] { with_writer(store, "system", read_and_write); }); });
        // A write that does not wait has this long to fail.
        failure.wait_for(std::chrono::milliseconds(200));
    });
    EXPECT_EQ(failure.get(), "");
    EXPECT_EQ(store_reader(store)->count("SELECT count(*) FROM _tavro_teams"), 2);
}

TEST(Store, OpensAFileWhoseLeftoversItDoesNotKnow) {
    TempFolder folder;
    {
        Store store(folder.path(), "a", kMasterKey);
        with_writer(store, "ana", [](db::Connection& db) {
            // A missing row, a column too many and a table with other columns than expected: none
            // may stop the opening or the audit entry below.
            db.batch(
                "DELETE FROM _tavro_form_steps WHERE number=3; ALTER TABLE _tavro_audit ADD COLUMN detail;"
                "DROP TABLE _tavro_metrics;"
                "CREATE TABLE _tavro_metrics(name, formula)");
        });
    }
    Store store(folder.path(), "a", kMasterKey);
    record_audit(store, "ana", "sql_query", "ok", "kept");
    EXPECT_EQ(store_reader(store)->find<std::string>("SELECT summary FROM _tavro_audit"), "kept");
}

TEST(Store, WhatCannotBePutInOrderAtTheOpeningKeepsNothingElseFromIt) {
    // Writes before it throws, so that the test sees its table undone while the step after it
    // still runs.
    const auto fail = [](const Store&, db::Connection& db) {
        db.batch("CREATE TABLE half(a)");
        throw Error("no");
    };
    const auto make_whole = [](const Store&, db::Connection& db) { db.batch("CREATE TABLE whole(a)"); };
    const Space space({.at_opening = {fail, make_whole}});
    EXPECT_EQ(space.rows("SELECT name FROM sqlite_master WHERE name IN ('half','whole')"), "whole");
}

// Whether another process would find the file in use. Only at the end of a test: closing the descriptor drops the
// locks.
bool is_locked(const std::filesystem::path& file) {
    // If the file does not open, the descriptor is -1, fcntl fails and the answer is false.
    const int descriptor = ::open(file.c_str(), O_RDWR | O_CLOEXEC);
    // A lock of the descriptor's own kind, which those of this process stand against too.
    struct flock found = {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
    // The kernel overwrites the request with a lock that stands against it, or sets the type to
    // F_UNLCK if there is none. Asking for a write lock finds shared locks too.
    const bool looked = ::fcntl(descriptor, F_OFD_GETLK, &found) == 0;
    ::close(descriptor);
    return looked && found.l_type != F_UNLCK;
}

// A look at the file must not close a descriptor of its own: that would drop the locks that SQLite holds on it, another
// process could take the journal for abandoned, and committed rows would go with it.
TEST(Store, TheHealthLookKeepsTheLocks) {
    Space space;
    with_writer(space.store, "ana", [](db::Connection& db) { db.run("CREATE TABLE t(a)"); });
    EXPECT_TRUE(space.store.encrypted_at_rest());
    EXPECT_TRUE(is_locked(space.store.file()));
}

TEST(Store, AWriteNamesItsActorToNobodyElseAndAnExceptionUndoesIt) {
    Space space;
    const auto actor = [](db::Connection& db) { return db.find<std::string>("SELECT tavro_actor()"); };
    with_writer(space.store, "ana", [&](db::Connection& db) {
        db.run("CREATE TABLE t(a)");
        EXPECT_EQ(actor(db), "ana");
        // Asked while ana's write is still under way: the actor belongs to the writer's
        // connection, not to the store.
        EXPECT_EQ(actor(*store_reader(space.store)), "system");
    });
    EXPECT_EQ(error_of([&] {
                  with_writer(space.store, "ana", [](db::Connection& db) {
                      db.run("INSERT INTO t VALUES(1)");
                      throw Error("no");
                  });
              }),
              "no");
    // The table was committed by the first write and stays; only the row of the failed one is
    // gone.
    EXPECT_EQ(store_reader(space.store)->count("SELECT count(*) FROM t"), 0);
}

template <typename T>
concept GivesRows = requires(T&& reader) {
    // With Reader& the forward yields a named reader, with Reader a temporary. A temporary may
    // still call count or find, which return values and not rows.
    std::forward<T>(reader)->query("SELECT 1");
};
// Rows of a reader that nobody keeps would come from a connection that has gone back to the pool.
static_assert(GivesRows<Reader&> && !GivesRows<Reader>);

TEST(Store, LentReadersSeeEverySchemaAndKeepNothing) {
    Space space;
    with_writer(space.store, "ana", [](db::Connection& db) { db.run("CREATE TABLE t(a, b)"); });
    {
        auto db = store_reader(space.store);
        EXPECT_THROW(db->run("CREATE TABLE u(a)"), Error) << "readers only read";
        EXPECT_EQ(db->prepare("SELECT * FROM t").columns(), 2);
        // Left in place on purpose when the reader goes back. The next borrower could read nothing
        // if the refusal stayed on the connection.
        db->set_authorizer([](const auto&) { return SQLITE_DENY; });
        db->set_progress(1, [] { return true; });
    }
    EXPECT_EQ(store_reader(space.store)->count("SELECT count(*) FROM t"), 0);
    // Also those that the holder of the writer has only just committed.
    WriterLock writer(space.store, "ana");
    // The writer stays locked throughout, and each pass adds one column, c3 and then c4, which a
    // newly lent reader must see at once.
    for (int columns = 3; columns < 5; ++columns) {
        writer.db().run(fmt::format("ALTER TABLE t ADD COLUMN c{}", columns));
        auto db = store_reader(space.store);
        EXPECT_EQ(db->prepare("SELECT * FROM t").columns(), columns);
    }
}

TEST(Store, AuditCutsTheSummaryAndNeverFails) {
    Space space;
    std::string summary;
    // Two bytes each in UTF-8, 500 in all. SQLite's length counts characters, so the 200 expected
    // below show that the cut goes by characters and splits none.
    for (int i = 0; i < 250; ++i) summary += "é";
    record_audit(space.store, "ana", "sql_query", "ok", summary);
    EXPECT_EQ(store_reader(space.store)->count("SELECT length(summary) FROM _tavro_audit"), 200);
    with_writer(space.store, "ana", [](db::Connection& db) { db.run("DROP TABLE _tavro_audit"); });
    // Has nowhere to write now. An exception would fail the test, so the call needs no check
    // around it.
    record_audit(space.store, "ana", "sql_query", "ok", "");
}

}  // namespace
}  // namespace tavro
