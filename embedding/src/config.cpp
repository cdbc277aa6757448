/*
 * Turns a model's configuration file into a Config and refuses a model that the encoder could not
 * compute. The architecture names are checked first, then the epsilon, then each size by itself,
 * and last how two sizes fit together. Each failed check throws, so a caller that gets a Config
 * may allocate and index by its sizes.
 */
#include "config.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/files.h"
#include "base/json_view.h"

namespace tavro::embedding {

namespace {

// Far beyond every real model, and small enough that no product of two sizes overflows.
constexpr std::int64_t kLargestSize = 1 << 24;

// The range is tested on the signed number, before the cast could turn a negative one into a huge
// size.
std::size_t size_of(JsonView config, std::string_view name, std::int64_t least = 1) {
    const auto size = config.count(name, 0);
    if (size < least || size > kLargestSize) throw Error(fmt::format("{} is no usable size", name));
    return static_cast<std::size_t>(size);
}

// An absent name passes as if it were the expected one.
void expect_if_given(JsonView config, std::string_view name, std::string_view expected) {
    if (config.has(name) && config.text(name) != expected) throw Error(fmt::format("{} is not {}", name, expected));
}

}  // namespace

Config read_config(const std::filesystem::path& file) {
    const auto json = parse_json(read_file(file));
    if (!json) throw Error("the file is not JSON");
    const JsonView view(*json);
    expect_if_given(view, "model_type", "bert");
    expect_if_given(view, "hidden_act", "gelu");
    expect_if_given(view, "position_embedding_type", "absolute");
    // The fallback of -1 is outside the range, so a missing epsilon is refused like a negative
    // one.
    const auto epsilon = view.maybe_number("layer_norm_eps").value_or(-1);
    if (epsilon < 0 || epsilon > 1) throw Error("layer_norm_eps is no small number");

    const Config config{.hidden = size_of(view, "hidden_size"),
                        .layers = size_of(view, "num_hidden_layers"),
                        .heads = size_of(view, "num_attention_heads"),
                        .intermediate = size_of(view, "intermediate_size"),
                        // Even an empty text has the two marks around it.
                        .positions = size_of(view, "max_position_embeddings", 2),
                        .token_types = size_of(view, "type_vocab_size"),
                        .vocabulary = size_of(view, "vocab_size"),
                        .layer_norm_epsilon = static_cast<float>(epsilon)};
    // Each head works on hidden / heads columns: 384 and 12 give 32, while 384 and 10 would leave
    // 4 columns without a head.
    if (config.hidden % config.heads != 0) throw Error("the heads do not divide the hidden size");
    return config;
}

}  // namespace tavro::embedding
