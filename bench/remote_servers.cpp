// Remote MCP servers on loopback: tool calls, bringing a tool in, the probe and the catalogue.

#include <algorithm>

#include "bench.h"
#include "support/connector_spec.h"
#include "support/remote_peer.h"

namespace tavro::bench {

namespace {

using test::KeptRequest;
using test::Reply;

// The calls of one run of the stream "small", the pages and records that "list_pages" gives out
// (100 times 100, so 10,000 records), and the pages of the catalogue with 100 servers each.
constexpr int kCalls = 1000, kPages = 100, kPageSize = 100, kCatalogPages = 60;
constexpr const char* kToken = "secret-0123456789abcdef";

// Each record holds the token once.
std::string records_text(int first, int count) {
    // The ids run on from `first`: records_text(200, 100) gives k-200 to k-299, so pages made with
    // neighbouring ranges share no id. A count of 0 gives an empty array.
    std::string text;
    for (int i = first; i < first + count; ++i)
        text += fmt::format(
            R"({0}{{"id":"k-{1}","name":"Customer {1}","email":"c{1}@example.com","open":true,"key":"{2}"}})",
            i == first ? "" : ",", i, kToken);
    return "[" + text + "]";
}

// The results are texts made beforehand, so that the peer's own work stays out of the rows.
void serve_tools(test::RemotePeer& remote) {
    // The three tools that are called, then fillers named after the size of the list at that
    // moment, from tool_3 to tool_199.
    remote.tools = {{{"name", "get_small"}}, {{"name", "get_large"}}, {{"name", "list_pages"}}};
    while (remote.tools.size() < 200)
        remote.tools.push_back(
            {{"name", fmt::format("tool_{}", remote.tools.size())}, {"description", std::string(400, 'd')}});
    std::vector<std::string> pages;
    // Page 0 names 1 as its next cursor, page 98 names 99, and page 99 names 0, which is also what
    // a call without a cursor is taken to ask for.
    for (int page = 0; page < kPages; ++page)
        pages.push_back(fmt::format(R"({{"records":{},"nextCursor":{}}})", records_text(page * kPageSize, kPageSize),
                                    (page + 1) % kPages));
    // A record takes about 113 bytes, so 35,300 of them come to about 4,000,000.
    const auto large = records_text(0, 35'300), small = records_text(0, 1);
    // The texts are copied into the handler, because the local ones are gone when this function
    // returns. The peer is held by reference and owns the handler.
    remote.on("/mcp", [&remote, pages, large, small](const KeptRequest& request) {
        const Json message = request.json();
        // Only tool calls are answered here. The rest of the protocol, such as "initialize", is
        // left to the peer's usual answers.
        if (member(message, "method") != "tools/call") return remote.answer(request);
        const Json& params = message["params"];
        // All three choices are constant strings that live in the handler, so the reference binds
        // to one of them and the large text is not copied here.
        const auto& result = params["name"] == "get_large"   ? large
                             : params["name"] == "get_small" ? small
                                                             : pages.at(params["arguments"].value("cursor", 0));
        // The result is JSON text already and is put in as it stands, without being parsed or
        // written again.
        return Reply::text(
            fmt::format(R"({{"id":{},"result":{{"structuredContent":{}}}}})", json_text(message["id"]), result));
    });
}

// A null body is sent as an empty one and not as the text "null". A status other than 200 throws,
// so a failed request cannot pass for a fast one.
Json local(Server& server, const std::string& method, const std::string& path, const Json& body = nullptr) {
    const auto answer =
        server.send(method, "/local/mcp/" + path, test::kServiceToken, body.is_null() ? "" : json_text(body));
    if (answer.status != 200) throw Error(answer.body);
    return parse_json(answer.body).value();
}

// A run that fails still gives an answer, so its status has to be looked at. This is also how an
// error thrown in a stream's script reaches the measurement.
void run(Server& server, const char* stream, bool dry_run) {
    const auto answer = server.call("connector_run", {{"connector", "crm"}, {"stream", stream}, {"dry_run", dry_run}});
    if (answer["status"] != "ok") throw Error("the run did not end well: " + json_text(answer));
}

void define(Server& server, const std::string& address) {
    Json small = test::stream_spec("small"), large = test::stream_spec("large");
    small["code"] =
        fmt::format("function run(ctx) {{ for (let i = 0; i < {}; i++) ctx.mcp.call('get_small'); }}", kCalls);
    // Set to the same number as the calls that the script makes in one run.
    small["max_pages"] = kCalls;
    // Each record holds the token that the connector signs in with, and the script must see it
    // masked. If it does not, the script throws and run() fails, so the row covers the masking as
    // well.
    large["code"] =
        "function run(ctx) { if (ctx.mcp.call('get_large').structured[9].key !== '***') throw 'unmasked'; }";
    const Json spec = test::changed({{"mcp_url", address}, {"streams", {small, large}}},
                                    R"({"secrets":[{"name":"token"}],"auth":{"kind":"bearer","secret":"token"}})");
    server.call("connector_define", {{"name", "crm"}, {"spec", spec}});
    // The secrets are put under the connector's name, so it has to be defined first. The value is
    // the same kToken that records_text() writes into the records.
    server.send("PUT", "/admin/connectors/crm/secrets", test::kAdminToken,
                json_text({{"values", {{"token", kToken}}}}));
}

// The time between two calls, as the server sees them arrive.
Timing times_of_calls(Server& server, test::RemotePeer& remote) {
    // The dry run goes first and its requests are forgotten, so the messages examined below belong
    // to the second run alone.
    run(server, "small", true);
    remote.forget_requests();
    run(server, "small", false);
    // A second session or connection would put its own opening between two calls and lengthen the
    // gaps.
    if (remote.messages("initialize").size() != 1 || remote.connections() != 1)
        throw Error("the run did not keep its session and its connection");
    const auto calls = remote.messages("tools/call");
    Timing timing;
    // Begins at 1, because each time is the distance to the call before: 1,000 calls give 999
    // times.
    for (std::size_t i = 1; i < calls.size(); ++i)
        timing.milliseconds.push_back(
            std::chrono::duration<double, std::milli>(calls[i].arrived - calls[i - 1].arrived).count());
    timing.seconds = std::chrono::duration<double>(calls.back().arrived - calls.front().arrived).count();
    std::ranges::sort(timing.milliseconds);
    return timing;
}

test::Peer::Script catalog_pages() {
    std::vector<std::string> pages;
    for (int page = 0; page < kCatalogPages; ++page) {
        Json servers;
        // Page 2 holds the servers 200 to 299. In the names, 6007 is a prime above the 6,000
        // servers, so no two names are equal and they come in no order: 1, 2, 3 and 4 give 1912,
        // 3824, 5736 and 1641.
        for (int i = page * 100; i < (page + 1) * 100; ++i)
            servers.push_back({{"name", fmt::format("com.example{}/server", i * 7919 % 6007)},
                               {"url", fmt::format("https://mcp.example{}.com/mcp", i)},
                               {"title", fmt::format("Server {}", i)},
                               {"description",
                                "Reads the customers, the invoices and the open tickets of a company, and "
                                "finds what somebody wrote about them in the notes of the last years."},
                               {"publisher", "Example"},
                               {"featured", i % 500 == 0}});
        pages.push_back(json_text({{"servers", servers}, {"next_cursor", std::to_string(page + 1)}}));
    }
    // Each copy has a date of its own, by which a search tells that it has arrived.
    return [pages, copies = 0](const KeptRequest& request) mutable {
        // The zero in front turns a missing cursor into page 0 and leaves others as they are: "12"
        // becomes "012", which is read as 12.
        const auto& page = pages.at(std::stoul("0" + request.parameter("cursor")));
        // The page is a finished JSON object. Its opening brace is cut off and written again with
        // the date behind it, so the page need not be parsed. The counter rises with each page
        // served.
        return Reply::text(fmt::format(R"({{"copy_date":"{}",{})", ++copies, page.substr(1)));
    };
}

}  // namespace

void measure_remote_servers() {
    test::RemotePeer remote;
    serve_tools(remote);
    test::Peer vendor(catalog_pages());
    // The refreshes measured below need each catalogue request without a cursor to begin a new
    // one, hence the 0.
    Server server(Environment{
        {"TAVRO_ALLOW_LOCAL", "1"}, {"TAVRO_CATALOG_URL", vendor.url()}, {"TAVRO_CATALOG_REFRESH_SECS", "0"}});
    // Without a backup the daily one would fall into one of the measurements.
    server.send("POST", "/local/backup", test::kServiceToken);
    define(server, remote.address());

    print_row("ctx.mcp.call on a server with 200 tools", times_of_calls(server, remote));
    print_row("a run whose one answer has 4,000,000 bytes", repeat(5, [&] { run(server, "large", true); }));
    const Json tool = {{"url", remote.address()}, {"token", kToken}, {"tool", "list_pages"}};
    // Done once only, because a second time would find the records already there. The count of
    // rows proves that all 100 pages were read.
    print_row("bringing in 100 pages of 100 records", repeat(1, [&] {
                  if (local(server, "POST", "bring_in", tool)["rows_written"] != kPages * kPageSize)
                      throw Error("not all records were brought in");
              }));
    print_row("a cached probe", repeat(1000, [&] { local(server, "POST", "probe", {{"url", remote.address()}}); }));
    // An empty cursor keeps a search from beginning a refresh.
    const auto copy_date = [&] { return local(server, "GET", "catalog?cursor=&q=erp")["copy_date"]; };
    // Notes the date of the present copy, asks without a cursor to begin a refresh, and then
    // searches every millisecond until the date is another. The time therefore includes those
    // searches and up to one pause too many.
    print_row("catalogue of 6,000 servers refreshed", repeat(3, [&] {
                  const Json before = copy_date();
                  local(server, "GET", "catalog");
                  while (copy_date() == before) std::this_thread::sleep_for(1ms);
              }));
    print_row("catalogue searched for a word that none has",
              repeat(50, [&] { local(server, "GET", "catalog?cursor=&q=erp"); }));
}

}  // namespace tavro::bench
