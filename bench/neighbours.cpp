// What a person's usual calls take beside another who takes all that they can get of what both share.

#include <signal.h>

#include <list>
#include <thread>

#include "bench.h"
#include "catalog/history.h"
#include "support/agent.h"
#include "support/peer.h"
#include "support/raw_socket.h"
#include "support/writeback_spec.h"

namespace tavro::bench {

namespace {

// Times one person's usual calls twice on the same server, first alone and then while another
// person floods it with queries, connector calls, waiting changes and half-sent uploads. The
// Neighbours object holds the server, the provider behind its connector and the threads and
// sockets of the greedy person. Its constructor fills the store and sets up the connector, measure
// runs the usual calls, and be_greedy starts a load that lasts until the object is destroyed. That
// is why the quiet measurement has to come first.
constexpr const char* kGreedy = "ana@example.com";
constexpr const char* kPolicyClient = "reports";
constexpr int kWaitingChanges = 10'000;

void fill(Store& store) {
    const test::Workspace space(store);
    space.execute(R"(
        CREATE TABLE regions(id INTEGER PRIMARY KEY, name TEXT);
        INSERT INTO regions VALUES(1,'north'),(2,'south');
        CREATE TABLE clients(id INTEGER PRIMARY KEY, name TEXT, region INTEGER);
        INSERT INTO _tavro_tables(name,kind) VALUES('clients','table'),('regions','table');)");
    // Set up before the clients are inserted, so that their 200,000 inserts fire the triggers.
    with_writer(store, "bench", [](db::Connection& db) { create_history_triggers(db, "clients"); });
    space.execute(R"(
        WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 200000)
            INSERT INTO clients SELECT i, 'Client '||i%100000, i%10 FROM n;)");
    // Rows with region 1 pass this rule, which are the 20,000 clients whose id ends in 1.
    space.policy("reports", "client", kPolicyClient,
                 R"json({"tables":{"clients":{"rows":"region IN (SELECT id FROM main.regions WHERE name='north')",
                     "columns":{"id":"allow","name":"allow","region":"allow"}}}})json");
}

// One server with a connector whose service takes a call each second, and as many changes.
class Neighbours {
  public:
    Neighbours() {
        {
            // The inner block closes this store before the server starts on the same folder.
            Store store(folder_.path(), "default", test::kMasterKey);
            fill(store);
        }
        server_.emplace(Environment{{"TAVRO_DATA_DIR", folder_.path()},
                                    {"CORE_DEFAULT_RIGHTS", "read,write,schema,push"},
                                    {"TAVRO_ALLOW_LOCAL", "1"}});
        provider_.otherwise([](const test::KeptRequest& request) {
            // Answers any path with its last part as the id: "/items/k12" gives "k12".
            return test::Reply::json({{"id", request.path.substr(request.path.rfind('/') + 1)}});
        });
        // Doubled braces are single ones after formatting. The items run from k0 to k10099, 100
        // more than the greedy person changes. One measure uses 9 of them for its edits, so two
        // need 18.
        const auto code = fmt::format(
            "function run(ctx) {{ ctx.emit(Array.from({{length: {}}}, "
            "(_, i) => ({{id: 'k' + i, name: 'Item ' + i, size: 0, open: true}}))); }}",
            kWaitingChanges + 100);
        auto spec = test::connector_spec(provider_.url(), R"({"rate_limit":{"per_minute":60}})");
        spec["streams"][0] = test::writeback_stream_spec({{"code", code}, {"write", {{"rate_per_minute", 60}}}});
        spec["streams"].push_back(test::changed(
            test::stream_spec("large"),
            R"({"code":"function run(ctx) { const a = new Uint8Array(200e6).fill(1); ctx.emit({id: a.length}); }"})"));
        call("connector_define", {{"name", "crm"}, {"spec", spec}});
        // The real run comes last and fills the items, which the edits in measure and be_greedy
        // then update.
        for (const bool dry_run : {true, false})
            call("connector_run", {{"connector", "crm"}, {"stream", "items"}, {"dry_run", dry_run}});
        call("connector_write_request_enable", {{"connector", "crm"}, {"stream", "items"}});
        server_->send("PUT", "/admin/writeback/crm/items", test::kAdminToken, R"({"enabled":true})");
    }
    // Threads may be waiting in receive_all for answers that are far off. Killing the server
    // closes their connections, so joining them does not have to wait for those answers.
    ~Neighbours() { server_->signal(SIGKILL); }

    void measure(const std::string& beside) {
        print_row("a row by key" + beside, repeat(200, [&] {
                      call("sql_query", {{"sql", "SELECT * FROM clients WHERE id=70007"}});
                  }));
        print_row("a small query" + beside, repeat(20, [&] {
                      call("sql_query", {{"sql", "SELECT DISTINCT name FROM clients ORDER BY name LIMIT 5"}});
                  }));
        // Each time includes the call that asks for the link, as upload fetches a new one.
        print_row("an upload of 5 MB" + beside, repeat(10, [&] { upload(); }));
        // One time covers three calls in a row, so the figure is for the batch and not for a
        // single call.
        print_row("three calls of a connector" + beside, repeat(3, [&] {
                      for (int i = 0; i < 3; ++i) call("connector_call", {{"connector", "crm"}, {"path", "/items"}});
                  }));
        print_row(
            "three edits until the service has them" + beside, repeat(3, [&] {
                // Each round edits items that no round used before, k10000 to k10002 in the first,
                // because an old item could already have a request that would end the wait at
                // once.
                const int first = next_item_;
                for (int i = 0; i < 3; ++i)
                    call("sql_execute", {{"sql", fmt::format("UPDATE items SET size=7 WHERE id='k{}'", next_item_++)}});
                for (int i = first; i < next_item_; ++i) provider_.wait_for_requests(1, fmt::format("/items/k{}", i));
            }));
    }

    void be_greedy() {
        // At 60 writes a minute the 10,000 changes need about 167 minutes, so they are still
        // waiting throughout the measurement.
        call_as(kGreedy, "sql_execute",
                {{"sql", fmt::format("UPDATE items SET size=1 WHERE _rowid_<={}", kWaitingChanges)}});
        keep_calling(60, "connector_call", {{"connector", "crm"}, {"path", "/greedy"}});
        // Each call fills an array of 200 MB, so 60 of them at once would ask for 12 GB.
        keep_calling(60, "connector_test", {{"connector", "crm"}, {"stream", "large"}, {"fixtures", Json::object()}});
        // Joining 200,000 clients with themselves makes 40 billion pairs, which must be ordered
        // before the one row at the offset can be given.
        keep_calling(
            5, "sql_query",
            {{"sql", "SELECT a.name||b.name AS n FROM clients a, clients b ORDER BY n LIMIT 1 OFFSET 1000000000"}});
        // Calls as the client that the policy names, so its rule with the look-up applies to the
        // history.
        keep_calling(1, "table_history", {{"table", "clients"}}, kPolicyClient);
        for (int i = 0; i < 30; ++i) {
            unfinished_.emplace_back(server_->port());
            unfinished_.back().send(fmt::format("PUT {} HTTP/1.1\r\nHost: localhost\r\nContent-Length: {}\r\n\r\n",
                                                upload_link(kGreedy), 25'000'000));
            // One million of the announced bytes never come, so the server keeps waiting for the
            // rest. The 30 uploads send 720 MB together, and the list keeps their sockets open.
            unfinished_.back().send(std::string(24'000'000, 'x'));
        }
    }

    void print_most_memory() { print_memory("the most memory that the server took", server_->pid(), "VmHWM"); }

  private:
    Json call_as(const std::string& person, const std::string& tool, const Json& arguments) {
        auto answer = test::Agent(*server_, person).call(tool, arguments);
        if (answer.is_string()) throw Error(fmt::format("{} was refused: {}", tool, answer.text()));
        return answer;
    }
    Json call(const std::string& tool, const Json& arguments) { return call_as("bo@example.com", tool, arguments); }

    std::string upload_link(const std::string& person) {
        const std::string url = call_as(person, "file_upload_request", {{"name", "clients"}})["upload_url"];
        // Cuts off scheme and host, since the link is used on the server's own port.
        return url.substr(url.find("/upload/"));
    }

    void upload() {
        const auto answer = server_->send("PUT", upload_link("bo@example.com"), "", std::string(5'000'000, 'x'));
        if (answer.status != 200) throw Error("the upload was refused: " + answer.body);
    }

    // Whoever waits for 20 seconds hangs up and calls again.
    void keep_calling(int callers, const std::string& tool, const Json& arguments, const char* client = "agent") {
        const auto body = tool_message(tool, arguments);
        // Built once and sent unchanged by all callers. "Connection: close" makes the server end
        // the connection after its answer, which is how receive_all knows that it is complete.
        const auto request = fmt::format(
            "POST /mcp HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\nAuthorization: Bearer {}\r\n"
            "X-Tavro-Person: {}\r\nX-Tavro-Client: {}\r\nContent-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
            test::kServiceToken, kGreedy, client, body.size(), body);
        for (int i = 0; i < callers; ++i) {
            // The request and port are copied into the thread, which goes on after this function
            // has returned. A stop is noticed only between two calls.
            greedy_.emplace_back([request, port = server_->port()](std::stop_token stop) {
                while (!stop.stop_requested()) {
                    test::RawSocket socket(port);
                    if (!socket.send(request)) return;
                    socket.receive_all();
                }
            });
        }
    }

    // Members are destroyed from the last to the first: the server goes before the sockets and
    // threads that use it, and the folder goes last. The server is optional because the folder
    // must be filled before it starts.
    const test::TempFolder folder_;
    test::Peer provider_;
    int next_item_ = kWaitingChanges;
    std::list<std::jthread> greedy_;
    std::list<test::RawSocket> unfinished_;
    std::optional<Server> server_;
};

}  // namespace

void measure_neighbours() {
    Neighbours neighbours;
    neighbours.measure("");
    neighbours.be_greedy();
    // Gives the load time to build up before the second round.
    std::this_thread::sleep_for(5s);
    neighbours.measure(", beside the greedy one");
    // The peak covers the server's whole life, so it is read after both rounds.
    neighbours.print_most_memory();
}

}  // namespace tavro::bench
