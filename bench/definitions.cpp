// Defining connectors.

#include "bench.h"
#include "support/connector_spec.h"

namespace tavro::bench {

namespace {

// 20 streams of 50 columns, whose tables begin with the name.
Json wide_connector(const std::string& name) {
    Json streams = Json::array();
    for (int i = 0; i < 20; ++i) {
        auto stream = test::stream_spec(fmt::format("{}_{}", name, i));
        // The mapping that stream_spec brings is kept and filled up to 50. The size serves as the
        // number of the next column: with 3 entries present, the first one added is field_3.
        while (stream["mapping"].size() < 50) {
            const auto column = fmt::format("field_{}", stream["mapping"].size());
            stream["mapping"][column] = "properties." + column;
        }
        streams.push_back(std::move(stream));
    }
    return {{"name", name}, {"spec", {{"base_url", test::kNobodysAddress}, {"streams", std::move(streams)}}}};
}

}  // namespace

// The first row defines c0 to c4, each name once. The second sends c0 again and so relies on the
// first having run.
void measure_definitions() {
    Server server;
    int defined = 0;
    print_row("connector_define, 20 new streams of 50 columns",
              repeat(5, [&] { server.call("connector_define", wide_connector(fmt::format("c{}", defined++))); }));
    print_row("connector_define, the same again",
              repeat(5, [&] { server.call("connector_define", wide_connector("c0")); }));
}

}  // namespace tavro::bench
