// Single calls to a provider on loopback, and the overview of many connectors.

#include "bench.h"
#include "support/connector_spec.h"
#include "support/peer.h"

namespace tavro::bench {

namespace {

// The number of secrets that crm gets and that large_answer() cycles through. Both use it, so each
// key in the large answer is a stored secret.
constexpr int kSecrets = 10;

// Gives the same text for the same number, so large_answer() can write the values that
// define_with_secrets() stored. Number 0 gives "secret-0-0123456789abcdef".
std::string secret(int number) { return fmt::format("secret-{}-0123456789abcdef", number); }

// Defines the connector first, because the secrets are put under its name, and then stores the
// same values once for each connection. The spec signs in with s0, so at least one secret is
// needed.
void define_with_secrets(Server& server, const std::string& name, const std::string& address, int secrets,
                         std::initializer_list<const char*> connections) {
    Json spec = test::connector_spec(address, R"({"auth":{"kind":"bearer","secret":"s0"}})");
    spec["streams"] = Json::array({test::stream_spec(name)});
    Json values;
    for (int i = 0; i < secrets; ++i) {
        spec["secrets"].push_back({{"name", fmt::format("s{}", i)}});
        values[fmt::format("s{}", i)] = secret(i);
    }
    server.call("connector_define", {{"name", name}, {"spec", spec}});
    for (const char* connection : connections) {
        const auto answer = server.send("PUT", "/admin/connectors/" + name + "/secrets", test::kAdminToken,
                                        json_text({{"connection", connection}, {"values", values}}));
        if (answer.status != 200) throw Error(answer.body);
    }
}

// Each record holds a secret. One of them is written with an escape, so that the text has to be searched twice.
std::string large_answer() {
    std::string text = R"([{"note":"secret\u002d0-0123456789abcdef"})";
    // Stops at the first record that reaches 7,990,000 bytes, which keeps the whole just under 8
    // MB. The keys go round: record 13 holds secret 3.
    for (int i = 0; text.size() < 7'990'000; ++i)
        text += fmt::format(R"(,{{"id":{0},"name":"Customer {0}","email":"c{0}@example.com","open":true,"key":"{1}"}})",
                            i, secret(i % kSecrets));
    return text + "]";
}

}  // namespace

void measure_providers() {
    // This reply serves the paths without one of their own, such as /items.
    test::Peer provider(test::Reply::json({{"items", {1, 2, 3}}}));
    provider.on("/large", test::Reply::text(large_answer()));
    Server server(Environment{{"TAVRO_ALLOW_LOCAL", "1"}});
    define_with_secrets(server, "crm", provider.url(), kSecrets, {"default"});
    const auto small_call = tool_call("connector_call", {{"connector", "crm"}, {"path", "/items"}});
    print_row("connector_call, one kept connection", load(server.port(), small_call, 1, 2s));
    // Checked before any other row uses the provider. With more than one connection the times
    // above would include connecting, and the row's name would be untrue.
    if (provider.connections() != 1) throw Error("the calls did not keep their connection");
    const Json large_call = {{"connector", "crm"}, {"path", "/large"}};
    print_row("connector_call, 8 MB of JSON with 10 secrets",
              repeat(5, [&] { server.call("connector_call", large_call); }));

    // Adds 100 connectors to crm, each with 2 secrets for 3 connections, which makes 600 stored
    // values.
    for (int i = 0; i < 100; ++i)
        define_with_secrets(server, fmt::format("c{}", i), provider.url(), 2, {"north", "south", "west"});
    print_row("overview, 100 connectors with 3 connections",
              load(server.port(), http_request("GET", "/admin/ui/connectors", test::kAdminToken), 1, 1s));
}

}  // namespace tavro::bench
