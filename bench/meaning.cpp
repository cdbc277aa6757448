// Search by meaning, on a model that has the real one's shape and size and random weights.

#include <fmt/format.h>

#include <future>
#include <random>
#include <thread>

#include "base/files.h"
#include "base/text.h"
#include "bench.h"
#include "meaning/passages.h"
#include "meaning/vectors.h"
#include "support/eventually.h"
#include "support/model_files.h"

namespace tavro::bench {

namespace {

namespace fs = std::filesystem;

// Writes a model of full size with random weights, serves it from a local peer, and measures a
// server that installs it, indexes rows with it and searches among many passages. The files come
// from a small model whose config, tokenizer and tensors are enlarged to the sizes given here. The
// three measurements share one server and must keep their order: the install brings the model that
// indexing loads, and the search comes last because its passages are written straight into the
// store. Waiting for the index between the steps keeps the work of one out of the figures of the
// next.
constexpr int kPieces = 250'002, kWords = 250'037, kHidden = 384, kIntermediate = 1536, kLayers = 12;
// The indexed rows are written in two halves of 256: the first is timed, the second keeps the
// indexer busy while a query is measured. The labels in measure_search spell out 199,000, so they
// must change with kSearchedRows.
constexpr int kIndexedRows = 512, kSearchedRows = 199'000;

// Gives numbers from -0.05 to 0.05 in steps of 0.00005: a remainder of 2000 becomes 0.1 - 0.05.
// The generator is passed by reference so that each tensor continues the sequence instead of
// repeating it. With its default seed, each run gets the same numbers.
std::vector<float> random_floats(std::size_t count, std::minstd_rand& random) {
    std::vector<float> numbers(count);
    for (float& number : numbers) number = static_cast<float>(random() % 2001) / 20'000 - 0.05F;
    return numbers;
}

std::string word(int number) { return fmt::format("w{}", number); }

Json small_model_file(const char* name) { return parse_json(read_file(test::small_model_folder() / name)).value(); }

// The small model's weights file with every size replaced, and with more layers like its first.
void write_weights(const fs::path& file) {
    const Json small = small_model_file("config.json");
    // Maps each size of the small model to the large one, and 2 to itself. The small sizes must
    // differ from one another and from 2, since a map keeps one entry for a key. A size that is
    // missing here makes at() throw.
    const std::map<int, int> sizes = {{small["hidden_size"], kHidden},
                                      {small["intermediate_size"], kIntermediate},
                                      {small["vocab_size"], kWords},
                                      {small["max_position_embeddings"], 512},
                                      {2, 2}};
    std::minstd_rand random;
    test::WeightsFile weights;
    const auto add = [&](const std::string& name, Json shape) {
        std::size_t count = 1;
        // Replaces each size in the shape while multiplying it into the count. A shape of the
        // small hidden and intermediate sizes becomes 384 by 1536, which is 589,824 numbers.
        for (auto& size : shape) count *= (size = sizes.at(size)).get<std::size_t>();
        auto numbers = random_floats(count, random);
        // These weights are factors, and random ones of at most 0.05 would shrink the values at
        // each layer.
        if (name.ends_with("LayerNorm.weight")) std::ranges::fill(numbers, 1.F);
        const auto start = weights.data.size();
        weights.data += vector_blob(numbers).bytes;
        // The offsets count from the start of the data, the end excluded, so each tensor begins
        // where the one before it stopped.
        weights.header[name] = {{"dtype", "F32"}, {"shape", shape}, {"data_offsets", {start, weights.data.size()}}};
    };
    const auto header = test::WeightsFile::read(test::small_model_folder() / "model.safetensors").header;
    for (const auto& [name, tensor] : header.items()) {
        if (name.starts_with("embeddings.") && tensor["dtype"] == "F32") add(name, tensor["shape"]);
        // Only layer 0 is taken, once for each of the 12 layers: for layer 3, "encoder.layer.0."
        // turns into "encoder.layer.3.". Other layers of the small model are left out.
        for (int layer = 0; name.starts_with("encoder.layer.0.") && layer < kLayers; ++layer)
            add(replace_all(name, ".0.", fmt::format(".{}.", layer)), tensor["shape"]);
    }
    weights.write(file);
}

void write_model(const fs::path& folder) {
    auto config = small_model_file("config.json");
    // These values must agree with the shapes that write_weights makes. The hidden size has to
    // divide evenly by the heads: 384 / 12 is 32.
    config.update({{"hidden_size", kHidden},
                   {"num_hidden_layers", kLayers},
                   {"num_attention_heads", 12},
                   {"intermediate_size", kIntermediate},
                   {"max_position_embeddings", 512},
                   {"vocab_size", kWords}});
    write_file(folder / "config.json", json_text(config));

    auto tokenizer = small_model_file("tokenizer.json");
    auto& vocabulary = tokenizer["model"]["vocab"];
    // Adds words behind the small model's own pieces, which keep their places, until there are
    // kPieces. The scores fall slowly from -1 to about -1.25, so no two added words score the
    // same.
    for (int number = 0; vocabulary.size() < kPieces; ++number)
        vocabulary.push_back({"▁" + word(number), -1 - number / 1.0000003e6});
    write_file(folder / "tokenizer.json", json_text(tokenizer));
    write_weights(folder / "model.safetensors");
}

void print_value(std::string_view what, double value, std::string_view unit) {
    fmt::print("{:<52} {:>9.1f} {}\n", what, value, unit);
    std::fflush(stdout);
}

void wait_for_index(Server& server) {
    while (server.call("extension_meaning_status", Json::object())["pending"] != 0) std::this_thread::sleep_for(20ms);
}

void measure_install(Server& server) {
    const auto extension = [&] {
        return parse_json(server.send("GET", "/local/extensions", test::kServiceToken).body).value()["extensions"][0];
    };
    const double before = memory(server.pid(), "VmRSS");
    // The route answers after a pause, in which a fast machine has finished.
    const auto install = std::async(std::launch::async, [&] {
        server.send("POST", "/local/extensions/semantic_search/install", test::kServiceToken);
    });
    // The peer copies the weights file before it answers, so the clock starts when the first of that file has come.
    Json first;
    const bool began = test::eventually([&] {
        first = extension();
        return first["state"] == "downloading" && first["progress"]["done"] > 20'000'000;
    });
    // An install that fails or ends before a poll catches it running stops the benchmark here, as
    // there would be nothing to time.
    if (!began) throw Error("the download was not seen running: " + json_text(first));
    // Only the bytes still to come when the clock starts are counted. With 500 MB in all and 25 MB
    // done, 475 MB in half a second give 950 MB/s.
    const double megabytes = (first["bytes_total"].get<double>() - first["progress"]["done"].get<double>()) / 1e6;
    const auto timing = repeat(1, [&] {
        while (extension()["state"] == "downloading") std::this_thread::sleep_for(10ms);
    });
    // The loop above ends on any state other than downloading, a failure included.
    if (extension()["state"] != "installed") throw Error("the model was not installed: " + json_text(extension()));
    print_value("install from loopback", megabytes / timing.seconds, "MB/s");
    // VmHWM is the peak since the process started, so this figure belongs to the install only
    // while nothing heavier ran before it.
    print_value("memory that the install added at its peak", memory(server.pid(), "VmHWM") - before, "MB");
}

void define_table(Server& server, const char* name) {
    server.call("table_define", {{"name", name},
                                 {"columns", {{{"name", "id"}, {"type", "integer"}}, {{"name", "body"}}}},
                                 {"primary_key", {"id"}}});
}

// One passage of 96 tokens a row: 47 words with a comma each, and the two marks around them.
void write_rows_to_index(Server& server, int first) {
    Json rows = Json::array();
    for (int id = first; id < first + kIndexedRows / 2; ++id) {
        std::string body;
        // No word occurs twice in all the rows, as id * 47 + place is different for each. The
        // highest number, for id 511, is 24,063 * 7 = 168,441.
        for (int place = 0; place < 47; ++place) body += word((id * 47 + place) * 7) + ", ";
        rows.push_back({{"id", id}, {"body", body}});
    }
    server.call("table_upsert", {{"table", "calls"}, {"key_columns", {"id"}}, {"rows", rows}});
}

void measure_indexing(Server& server) {
    define_table(server, "calls");
    const auto define = [&] { server.call("extension_meaning_define", {{"table", "calls"}, {"text_column", "body"}}); };
    // The table is still empty, so this time holds no embedding of rows.
    print_row("first load of the model", repeat(1, define));
    const auto timing = repeat(1, [&] {
        write_rows_to_index(server, 0);
        wait_for_index(server);
    });
    print_value(fmt::format("indexing passages of 96 tokens on {} threads", std::thread::hardware_concurrency() / 2),
                kIndexedRows / 2 / timing.seconds, "a second");

    // Not waited for, so that the indexer has work while the queries run. The wait at the end lets
    // it finish before the next measurement.
    write_rows_to_index(server, kIndexedRows / 2);
    const auto by_key = tool_call("sql_query", {{"sql", "SELECT id FROM calls WHERE id=7"}});
    print_row("sql_query by key while the indexer runs", load(server.port(), by_key, 1, 1s));
    wait_for_index(server);
}

// Embedding so many rows would take most of an hour, so their passages are written here, with random vectors.
void fill_index(Store& store) {
    std::minstd_rand random;
    with_writer(store, "system", [&](db::Connection& db) {
        for (int id = 0; id < kSearchedRows; ++id) {
            const auto body = word(id);
            db.run("INSERT INTO notes(id,body) VALUES(?,?)", id, body);
            db.run("INSERT INTO _tavro_passages(tbl,row_key,col,seq,b0,b1,hash) VALUES('notes',?,'body',0,0,?,?)", id,
                   body.size(), passage_hash(body));
            // Must directly follow the insert of the passage, since last_insert_id is that of the
            // latest insert and ties the vector to it.
            db.run("INSERT INTO _tavro_vectors VALUES(?,?)", db.last_insert_id(),
                   vector_blob(random_floats(kHidden, random)));
        }
        // Takes the new rows off the list of work, so that the indexer does not embed them after
        // all.
        db.run("DELETE FROM _tavro_meaning_dirty");
    });
}

void measure_search(Server& server) {
    define_table(server, "notes");
    // Defined before the rows are written, so there is nothing to embed yet.
    server.call("extension_meaning_define", {{"table", "notes"}, {"text_column", "body"}});
    Store store(server.data(), "default", test::kMasterKey);
    fill_index(store);
    const auto search = [&] {
        const auto answer =
            server.call("extension_meaning_passage_search", {{"table", "notes"}, {"text", "w1 w2 w3 w4 w5 w6 w7 w8"}});
        if (answer["passages"].size() != 8) throw Error("the search found too little: " + json_text(answer));
    };
    // Timed apart from the 20 that follow, so that whatever only a first search has to do does not
    // distort their figures.
    print_row("first search among 199,000 passages", repeat(1, search));
    print_row("search among 199,000 passages", repeat(20, search));
    // Changes one passage among the 199,000, to show what a search costs right after the index has
    // changed.
    server.call("sql_execute", {{"sql", "UPDATE notes SET body='a new text' WHERE id=5000"}});
    wait_for_index(server);
    print_row("the same just after one row was indexed", repeat(1, search));
    print_memory("memory with model and vectors, without mapped files", server.pid(), "RssAnon");
}

}  // namespace

void measure_meaning() {
    // The folder and the peer are declared before the server, so they outlive it.
    const test::TempFolder model;
    write_model(model.path());
    test::Peer hub;
    test::serve_model(hub, model.path());
    Server server(
        {{"TAVRO_ALLOW_LOCAL", "1"}, {"TAVRO_EXT_TEST_REGISTRY", json_text(test::model_registry(hub, model.path()))}});
    print_memory("idle memory without the extension", server.pid(), "VmRSS");
    measure_install(server);
    measure_indexing(server);
    measure_search(server);
}

}  // namespace tavro::bench
