// The builder's page as a resource, and the scan of a connector before its publication.

#include "bench.h"
#include "package/secret_scan.h"

namespace tavro::bench {

namespace {

// Code with many near misses of each shape of a secret.
Json megabyte_definition() {
    std::string code;
    while (code.size() < 50'000)
        code +=
            "const token = ctx.secret('apiKey'); headers = {cookie: 'short', a: 'Bearer ' + token, b: 'eyJhbGci'};\n";
    return {{"streams", std::vector<Json>(21, {{"name", "items"}, {"code", code}})}};
}

}  // namespace

void measure_packages() {
    Server server;
    const std::string read = R"({"id":1,"method":"resources/read","params":{"uri":"ui://tavro/connector-builder"}})";
    print_row("resources/read of the builder's page", repeat(500, [&] {
                  if (server.send("POST", "/mcp", test::kServiceToken, read).body.size() < 10'000)
                      throw Error("the page was not served");
              }));
    const auto definition = megabyte_definition();
    print_row("secret scan of a 1 MB definition", repeat(50, [&] {
                  if (!find_secret_fields(definition).empty()) throw Error("the scan ended early");
              }));
}

}  // namespace tavro::bench
