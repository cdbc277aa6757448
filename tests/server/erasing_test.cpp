#include <gmock/gmock.h>

#include <csignal>

#include "base/files.h"
#include "base/text.h"
#include "support/agent.h"
#include "support/programs.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;

// Python's own SQLite reads no encrypted file, so the script gets a decrypted copy of the warehouse, and this in place
// of its package. So the test sees all that the file holds.
constexpr const char* kPlainPackage = "from sqlite3 import *";

void decrypt(const std::filesystem::path& data_dir, const std::filesystem::path& target) {
    const Store store(data_dir, "default", kMasterKey);
    auto db = store.open_for_copy();
    db.run("ATTACH DATABASE ? AS plain KEY ''", target.string());
    db.batch("SELECT sqlcipher_export('plain'); DETACH DATABASE plain");
}

TEST(Erasing, LeavesNothingOfThePersonInTheWarehouse) {
    ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema,destructive"}});
    ASSERT_TRUE(server.healthy());
    Agent agent(server, "bo@x.example");
    agent.call("table_define", {{"name", "customers"}, {"columns", {{{"name", "mail"}, {"type", "text"}}}}});
    const auto execute = [&](const std::string& sql) { agent.call("sql_execute", {{"sql", sql}}); };
    agent.call("table_define", {{"name", "orders"}, {"columns", {{{"name", "mail"}, {"type", "text"}}}}});
    execute("INSERT INTO customers(mail) VALUES('Ana@Example.com')");
    execute("INSERT INTO orders(mail) VALUES('bo@example.com')");
    execute("UPDATE customers SET mail=NULL");
    execute("UPDATE customers SET mail='a nickname'");
    execute("UPDATE customers SET mail='Ana@Example.com'");
    agent.call("sql_query", {{"sql", "SELECT * FROM customers WHERE mail='ana@example.com'"}});
    agent.call("feedback_send", {{"message", "no way to merge ANA@example.com with her old row"}});
    execute("DELETE FROM customers WHERE mail='Ana@Example.com'");
    server.signal(SIGTERM);
    ASSERT_EQ(server.wait(), 0);

    const TempFolder home;
    const auto warehouse = home.path() / ".local/share/tavro/ws/default/warehouse.db";
    for (const auto* folder : {".local/share/tavro/ws/default", ".config/tavro", "sqlcipher3"})
        std::filesystem::create_directories(home.path() / folder);
    write_file(home.path() / ".config/tavro/master.key", kMasterKey);
    write_file(home.path() / "sqlcipher3/dbapi2.py", kPlainPackage);
    decrypt(server.folder(), warehouse);
    // Earlier releases recorded the first 200 characters of a statement, whatever text they cut.
    db::Connection::writer(warehouse).run("INSERT INTO _tavro_audit(tool, summary) VALUES('sql_execute', ?)",
                                          std::string(191, '-') + "ana@examp");
    const auto all_text = [&] { return lower(clean_utf8(read_file(warehouse))); };
    ASSERT_THAT(all_text(), HasSubstr("ana@example.com"));

    Child script({.arguments = {"python3", source_file("docs/erase.py"), "ana@example.com", "customers [1]"},
                  .environment = Environment{{"HOME", home.path()}, {"PYTHONPATH", home.path()}},
                  .pipe_output = true});
    EXPECT_THAT(script.exchange(""), Not(HasSubstr("STILL")));
    EXPECT_EQ(script.wait(), 0);
    EXPECT_EQ(all_text().find("ana@"), std::string::npos);
    EXPECT_EQ(db::Connection::reader(warehouse).texts("SELECT table_name || row_key FROM _tavro_history"),
              std::vector<std::string>{"orders[1]"});
}

}  // namespace
}  // namespace tavro::test
