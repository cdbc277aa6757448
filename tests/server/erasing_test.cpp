/*
 * Runs the erase command as a process of its own on a data folder and checks that a person's
 * address is gone from the decrypted workspace, and that senseless calls are refused. The first
 * test fills a workspace through a server, stops that server, erases, and compares the number of
 * mentions before and after. Stores opened by the tests are closed before the command runs, as
 * their scopes show.
 */
#include <gmock/gmock.h>

#include <csignal>

#include "base/files.h"
#include "base/text.h"
#include "support/agent.h"
#include "support/programs.h"

namespace tavro::test {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::StartsWith;

// One run of `tavro-core erase` on a data folder, with the name of the workspace.
struct Erase {
    Erase(const fs::path& data_dir, std::vector<std::string> arguments, const char* workspace = "default",
          const char* key = kMasterKey) {
        arguments.insert(arguments.begin(), {built_file("tavro-core"), "erase"});
        const TempFolder logs;
        const Environment environment{
            {"TAVRO_DATA_DIR", data_dir}, {"TAVRO_MASTER_KEY", key}, {"CORE_WORKSPACE", workspace}};
        Child command(
            {.arguments = arguments, .environment = environment, .pipe_output = true, .log = logs.path() / "errors"});
        // Output is read before the wait, as a child blocked on a full pipe would not end. The log
        // is read while its folder still exists, which is until this constructor returns.
        output = command.exchange("");
        status = command.wait();
        errors = read_file(logs.path() / "errors");
    }

    int status;
    std::string output, errors;
};

// How often the decrypted workspace names somebody, in whichever of its tables.
std::size_t mentions(const fs::path& data_dir, std::string_view name) {
    const TempFolder folder;
    const auto plain = folder.path() / "plain.db";
    const Store store(data_dir, "default", kMasterKey);
    auto db = store.open_for_copy();
    db.run("ATTACH DATABASE ? AS plain KEY ''", plain.string());
    db.batch("SELECT sqlcipher_export('plain'); DETACH DATABASE plain");
    const auto text = ascii_lower(read_file(plain));
    std::size_t count = 0;
    for (auto at = text.find(name); at != text.npos; at = text.find(name, at + 1)) ++count;
    return count;
}

TEST(EraseCommand, LeavesNothingOfThePersonInTheWarehouse) {
    ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema,destructive"}});
    ASSERT_TRUE(server.healthy());
    Agent agent(server, "bo@x.example");
    for (const auto* table : {"customers", "orders"})
        agent.call("table_define", {{"name", table}, {"columns", {{{"name", "mail"}, {"type", "text"}}}}});
    const auto execute = [&](const std::string& sql) { agent.call("sql_execute", {{"sql", sql}}); };
    execute("INSERT INTO customers(mail) VALUES('Ana@Example.com')");
    execute("INSERT INTO orders(mail) VALUES('diana@example.com')");
    execute("UPDATE customers SET mail='a nickname'");
    execute("UPDATE customers SET mail='Ana@Example.com'");
    agent.call("feedback_send", {{"message", "no way to merge ANA@example.com with her old row"}});

    const Erase during(server.folder(), {"ana@example.com"});
    EXPECT_EQ(during.status, 2);
    EXPECT_THAT(during.errors, HasSubstr("Stop it first"));
    server.signal(SIGTERM);
    ASSERT_EQ(server.wait(), 0);
    {
        // Earlier releases recorded the first 200 characters of a statement, whatever text they cut.
        Store store(server.folder(), "default", kMasterKey);
        record_audit(store, "ana@example.com", "sql_query", "ok", "WHERE mail='ana@example.com'");
        // After 190 dashes and the quote, a cut at 200 characters leaves ana@examp, a piece of the
        // address that a search for the whole would miss.
        record_audit(store, "bo@x.example", "sql_query", "ok", std::string(190, '-') + "'ana@example.com'");
    }
    // The text ana@ is also part of diana@, so each mention of Diana counts for Ana as well. This
    // number, not zero, is therefore what must remain for ana@ after the erasing.
    const auto others = mentions(server.folder(), "diana@");
    // Makes sure that there is enough to erase, or the equal counts at the end would prove
    // nothing.
    ASSERT_GT(mentions(server.folder(), "ana@"), others + 5);

    const Erase first(server.folder(), {"ana@example.com"});
    EXPECT_EQ(first.status, 0) << first.errors;
    EXPECT_THAT(first.output, HasSubstr("- 1 row(s) of the table customers (mail): [1]\n"));
    // The first run left nothing to find, so this one says so despite its --delete.
    const Erase second(server.folder(), {"ana@example.com", "--delete", "customers"});
    EXPECT_THAT(second.output, HasSubstr("Nothing in this workspace holds one of the texts."));
    EXPECT_EQ(mentions(server.folder(), "ana@"), others);
    EXPECT_EQ(mentions(server.folder(), "diana@"), others);
}

TEST(EraseCommand, RefusesWhatMakesNoSense) {
    const TempFolder folder;
    { const Store store(folder.path(), "default", kMasterKey); }
    // Holds no text at all, blank ones, a blank one after a good one, and --delete without a text
    // or without a table.
    const std::vector<std::string> senseless[] = {
        {},        {""}, {"  "}, {"ana@example.com", ""}, {"--delete", "customers"}, {"ana@example.com", "--delete"},
        {"--help"}};
    for (const auto& arguments : senseless) {
        const Erase refused(folder.path(), arguments);
        EXPECT_EQ(refused.status, 2) << testing::PrintToString(arguments);
        EXPECT_THAT(refused.errors, StartsWith("usage: ")) << testing::PrintToString(arguments);
    }
    EXPECT_THAT(Erase(folder.path(), {"@"}).errors, HasSubstr("names nobody"));
    EXPECT_THAT(Erase(folder.path(), {"ana@example.com"}, "shop").errors, StartsWith("no workspace 'shop' in "));
    EXPECT_EQ(Erase(folder.path(), {"ana@example.com"}, "default", std::string(64, '0').c_str()).status, 2);
    // None of the refusals above got as far as leaving a backups folder.
    EXPECT_FALSE(fs::exists(folder.path() / "backups"));
}

}  // namespace
}  // namespace tavro::test
