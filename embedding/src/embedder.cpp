/*
 * Ties the configuration, the weights, the encoder and the tokenizer together into one object that
 * turns texts into vectors. Construction loads the four parts in a fixed order; after that they
 * are only read. A call cuts its texts into batches, turns each text into ids and lets the encoder
 * compute one vector for each. Details of a failure go to the log, and the caller gets a short
 * message.
 */
#include "embedding/embedder.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <array>

#include "base/error.h"
#include "config.h"
#include "encoder.h"
#include "tokenizer.h"
#include "weights.h"

namespace tavro::embedding {

namespace {

constexpr std::size_t kMostTokens = 128;
// How many texts go through the model together.
constexpr std::size_t kBatchSize = 16;
constexpr const char* kConfigFile = "config.json";
constexpr const char* kTokenizerFile = "tokenizer.json";
constexpr const char* kWeightsFile = "model.safetensors";

// The person is told which part is damaged; how it is damaged goes to the log.
template <typename Load>
auto load_part(std::string_view part, Load&& load) {
    try {
        return load();
    } catch (const std::exception& error) {
        spdlog::warn("embedding model, {}: {}", part, error.what());
        throw Error(fmt::format("the model cannot be loaded ({}): remove it and install it again", part));
    }
}

}  // namespace

// The members are initialised in the order of their declaration, and the encoder needs the config
// and the weights before it. It also keeps pointers that the weights handed out, so the weights
// must be destroyed after it, as this order ensures.
struct Embedder::Parts {
    explicit Parts(const std::filesystem::path& folder)
        : config(load_part("config", [&] { return read_config(folder / kConfigFile); })),
          weights(load_part("weights", [&] { return Weights(folder / kWeightsFile); })),
          encoder(load_part("weights layout", [&] { return Encoder(config, weights); })),
          tokenizer(load_part("tokenizer", [&] { return Tokenizer(folder / kTokenizerFile, config.vocabulary); })) {}

    Config config;
    Weights weights;
    Encoder encoder;
    Tokenizer tokenizer;
};

bool Embedder::has_files(const std::filesystem::path& folder) {
    return std::ranges::all_of(std::array{kConfigFile, kTokenizerFile, kWeightsFile}, [&](const char* file) {
        // With an error code, a folder that cannot be examined counts as one without files instead
        // of throwing.
        std::error_code unreadable;
        return std::filesystem::exists(folder / file, unreadable);
    });
}

Embedder::Embedder(const std::filesystem::path& folder) {
    if (!has_files(folder)) throw Error("the model files are not on disk: install Search by meaning");
    parts_ = std::make_unique<Parts>(folder);
}

// Defined here because the unique_ptr can delete Parts only where that type is complete.
Embedder::~Embedder() = default;

std::size_t Embedder::dimension() const { return parts_->config.hidden; }

std::vector<std::int32_t> Embedder::token_ids(std::string_view text) const {
    // A model with fewer positions than kMostTokens lowers the limit, since each id needs a row in
    // the position table.
    return parts_->tokenizer.encode(text, std::min(kMostTokens, parts_->config.positions));
}

std::vector<Vector> Embedder::embed_batch(std::span<const std::string_view> texts,
                                          const std::stop_token& cancel) const {
    std::vector<Vector> vectors;
    try {
        // 40 texts run as batches of 16, 16 and 8.
        for (std::size_t first = 0; first < texts.size(); first += kBatchSize) {
            std::vector<std::vector<std::int32_t>> batch;
            for (const auto text : texts.subspan(first, std::min(kBatchSize, texts.size() - first)))
                batch.push_back(token_ids(text));
            std::ranges::move(parts_->encoder.encode(batch, cancel), std::back_inserter(vectors));
        }
    } catch (const Error& error) {
        // The encoder reports a cancellation as an Error like any other, so the flag decides which
        // message the caller gets.
        if (cancel.stop_requested()) throw Error("cancelled");
        spdlog::debug("embedding model: {}", error.what());
        throw Error("the model failed on a text");
    }
    return vectors;
}

}  // namespace tavro::embedding
