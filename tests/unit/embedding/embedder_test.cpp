#include "embedding/embedder.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "base/text.h"
#include "support/json_changes.h"
#include "support/model_files.h"
#include "support/space.h"

namespace tavro::test {
namespace {

using embedding::Embedder;
using embedding::Vector;
using testing::FloatNear;
using testing::Pointwise;
namespace fs = std::filesystem;

Vector embed(const Embedder& model, std::string_view text) { return model.embed_batch({&text, 1}).at(0); }

// Texts with the ids and vectors that other programs computed for them: see generate.py.
Json reference_cases() { return parse_json(read_file(small_model_folder() / "expected.json")).value(); }

void expect_reference_results(const Embedder& model) {
    for (const auto& reference : reference_cases()) {
        const std::string text = reference["text"];
        EXPECT_EQ(Json(model.token_ids(text)), reference["ids"]) << text;
        // The tanh form of GELU would be off by 1e-4.
        EXPECT_THAT(embed(model, text), Pointwise(FloatNear(3e-6), reference["vector"].get<Vector>())) << text;
    }
}

// A copy of the small model that a test changes.
struct ModelCopy {
    TempFolder temp;
    const fs::path folder = temp.path();

    ModelCopy() { fs::copy(small_model_folder(), folder); }

    void edit_json(const char* name, const std::function<void(Json&)>& edit) const {
        auto json = parse_json(read_file(folder / name)).value();
        edit(json);
        write_file(folder / name, json_text(json));
    }
    void set(const char* name, const char* path, const Json& value) const {
        edit_json(name, [&](Json& json) { test::at_path(json, path) = value; });
    }
    void set_in_header(const char* path, const Json& value) const {
        auto weights = WeightsFile::read(folder / "model.safetensors");
        test::at_path(weights.header, path) = value;
        weights.write(folder / "model.safetensors");
    }
    std::string load_error() const {
        return error_of([&] { const Embedder model(folder); });
    }
};

std::string load_error_of(const std::string& part) {
    return "the model cannot be loaded (" + part + "): remove it and install it again";
}

TEST(Embedder, GivesTheIdsAndVectorsOfOtherImplementations) {
    const Embedder model(small_model_folder());
    EXPECT_EQ(model.dimension(), 32U);
    expect_reference_results(model);
}

TEST(Embedder, GivesATextTheSameVectorInAnyBatch) {
    const Embedder model(small_model_folder());
    const auto cases = reference_cases();
    std::vector<std::string_view> texts;
    for (std::size_t i = 0; i < 35; ++i) texts.push_back(cases[i % cases.size()]["text"].text());
    const auto vectors = model.embed_batch(texts);
    ASSERT_EQ(vectors.size(), texts.size());
    for (std::size_t i = 0; i < texts.size(); ++i)
        EXPECT_THAT(vectors[i], Pointwise(FloatNear(3e-6), embed(model, texts[i]))) << i;
    EXPECT_TRUE(model.embed_batch({}).empty());
}

TEST(Embedder, ReadsTheSameModelHoweverItWasSaved) {
    const ModelCopy copy;
    copy.edit_json("tokenizer.json", [](Json& json) {
        json["normalizer"] = {{"type", "Sequence"}, {"normalizers", {{{"type", "Strip"}}, json["normalizer"]}}};
        json["model"].erase("type");
        json.erase("pre_tokenizer");
    });
    auto weights = WeightsFile::read(copy.folder / "model.safetensors");
    const Json header = std::exchange(weights.header, Json::object());
    for (const auto& [name, tensor] : header.items())
        if (name != "__metadata__") weights.header["bert." + name] = tensor;
    weights.write(copy.folder / "model.safetensors", 1);
    expect_reference_results(Embedder(copy.folder));
}

TEST(Embedder, ReadsOnlyTheStartOfAHugeText) {
    const Embedder model(small_model_folder());
    EXPECT_EQ(model.token_ids(std::string(8'000'000, 'e')).size(), 128U);
    EXPECT_EQ(model.token_ids("the" + std::string(3'000'000, ' ') + "price"), model.token_ids("the price"));
    // The word lies across the end of the first slice that is given to the library.
    EXPECT_EQ(model.token_ids(std::string(8190, ' ') + "price"), model.token_ids("price"));
    const auto vector = embed(model, std::string("a\0b \xFF\xC3 c", 8) + std::string(20'000, '\x80'));
    EXPECT_NEAR(embedding::similarity(vector, vector), 1, 1e-5);
}

TEST(Embedder, NamesThePartThatIsDamaged) {
    const auto character_map = [](std::string bytes) { return Json(base64(bytes)); };
    const std::string trie_size("\0\4\0\0", 4);
    // The key "a" leads back to the root, so a long run of that letter begins with any number of keys.
    const auto endless_trie = std::string(1024, '\0').replace(4 * 'a', 4, std::string("a\x85\x01\0", 4));
    struct Case {
        const char *file, *pointer;
        Json value;
        const char* part;
    };
    for (const auto& [file, pointer, value, part] : std::vector<Case>{
             {"config.json", "", "no object", "config"},
             {"config.json", "/hidden_size", 0, "config"},
             {"config.json", "/num_attention_heads", 5, "config"},
             {"config.json", "/hidden_act", "relu", "config"},
             {"config.json", "/vocab_size", std::uint64_t{1} << 62, "config"},
             {"config.json", "/num_hidden_layers", 3, "weights layout"},
             {"config.json", "/intermediate_size", 47, "weights layout"},
             {"header", "", "no object", "weights"},
             {"header", "/pooler.dense.bias/data_offsets/1", 10'000'000, "weights"},
             {"header", "/embeddings.LayerNorm.bias/data_offsets", {128, 0}, "weights"},
             {"header", "/embeddings.LayerNorm.bias/data_offsets", {-128, 0}, "weights"},
             {"header", "/embeddings.LayerNorm.bias/data_offsets", {0, 124}, "weights layout"},
             {"header", "/embeddings.LayerNorm.bias/dtype", "I32", "weights layout"},
             {"header", "/encoder.layer.1.output.dense.weight/shape", {48, 32}, "weights layout"},
             {"tokenizer.json", "/model/type", "BPE", "tokenizer"},
             {"tokenizer.json", "/model/vocab", {{"a", 1}}, "tokenizer"},
             {"tokenizer.json", "/model/vocab/9", {1, 2}, "tokenizer"},
             {"tokenizer.json", "/model/unk_id", 5000, "tokenizer"},
             {"tokenizer.json", "/added_tokens/4/id", 5000, "tokenizer"},
             {"tokenizer.json", "/normalizer/precompiled_charsmap", character_map(trie_size + "short"), "tokenizer"},
             {"tokenizer.json", "/normalizer/precompiled_charsmap",
              character_map(trie_size + std::string(1024, '\x70') + '\0'), "tokenizer"},
             {"tokenizer.json", "/normalizer/precompiled_charsmap", character_map(trie_size + endless_trie + '\0'),
              "tokenizer"},
         }) {
        const ModelCopy copy;
        file == std::string("header") ? copy.set_in_header(pointer, value) : copy.set(file, pointer, value);
        EXPECT_EQ(copy.load_error(), load_error_of(part)) << file << pointer << json_text(value).substr(0, 40);
    }
}

TEST(Embedder, RefusesFilesThatDoNotFitTogetherOrAreMissing) {
    const ModelCopy copy;
    copy.edit_json("tokenizer.json", [](Json& json) {
        for (int i = 0; i < 6; ++i) json["model"]["vocab"].push_back({"piece" + std::to_string(i), -9.5});
    });
    EXPECT_EQ(copy.load_error(), load_error_of("tokenizer"));

    const auto file = copy.folder / "model.safetensors";
    const auto whole = read_file(file);
    for (const auto& bytes : {std::string(), whole.substr(0, 5), whole.substr(0, 100), whole.substr(0, 50'000),
                              std::string(8, '\xFF') + whole.substr(8), whole.substr(0, 8) + "x" + whole.substr(9)}) {
        write_file(file, bytes);
        EXPECT_EQ(copy.load_error(), load_error_of("weights")) << bytes.size();
    }
    fs::remove(file);
    EXPECT_EQ(copy.load_error(), "the model files are not on disk: install Search by meaning");
}

}  // namespace
}  // namespace tavro::test
