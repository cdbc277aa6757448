/*
 * Runs the BERT encoder over a batch of tokenised texts and returns one unit vector for each. The
 * rows of all texts lie one after another in shared matrices, without padding. Dense layers and
 * norms therefore treat the batch as one matrix, and only attention and the final averaging go
 * text by text. The constructor collects views of the weights; encode looks up the embeddings,
 * sends the states through each layer in turn and averages them. Its working memory belongs to the
 * call, so concurrent calls share nothing that they write.
 */
#include "encoder.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/error.h"

namespace tavro::embedding {

namespace {

constexpr const char* kWordEmbeddings = "embeddings.word_embeddings.weight";

// A matrix that owns its numbers, which are not initialised.
class Scratch : public Matrix {
  public:
    // The base is set up before numbers_ exists, so the data pointer starts as null and is filled
    // in by the body.
    Scratch(std::size_t rows, std::size_t columns)
        : Matrix{nullptr, rows, columns}, numbers_(std::make_unique_for_overwrite<float[]>(rows * columns)) {
        data = numbers_.get();
    }

  private:
    std::unique_ptr<float[]> numbers_;
};

// Dividing the sum by the number of tokens first would not change its direction.
Vector unit_mean(ConstMatrix states) {
    Vector sum(states.columns);
    for (std::size_t token = 0; token < states.rows; ++token) add(sum, states.row(token));
    const float length = std::sqrt(similarity(sum, sum));
    // Refuses zero, denormal, infinite and NaN lengths alike, so one bad number in the states ends
    // in an error and not in a useless vector. A sum of (3, 4) has length 5 and becomes (0.6,
    // 0.8).
    if (!std::isnormal(length)) throw Error("a vector has no direction");
    for (float& component : sum) component /= length;
    return sum;
}

}  // namespace

// Finds tensors by name and asks for each with the shape that the config implies. The views it
// returns own nothing, so the Weights must outlive the encoder that stores them.
class Encoder::TensorReader {
  public:
    // A file that was saved with a task's head on top has the encoder's tensors under "bert.".
    explicit TensorReader(Weights& weights) : weights_(weights), prefix_(weights.has(kWordEmbeddings) ? "" : "bert.") {}

    ConstMatrix matrix(const std::string& name, std::size_t rows, std::size_t columns) {
        return {weights_.floats(prefix_ + name, {rows, columns}), rows, columns};
    }
    // The weight has one row for each output, which is why the products below take it transposed.
    Dense dense(const std::string& name, std::size_t outputs, std::size_t inputs) {
        return {matrix(name + ".weight", outputs, inputs), vector(name + ".bias", outputs)};
    }
    Norm norm(const std::string& name, std::size_t size) {
        return {vector(name + ".weight", size), vector(name + ".bias", size)};
    }

  private:
    const float* vector(const std::string& name, std::size_t size) { return weights_.floats(prefix_ + name, {size}); }

    Weights& weights_;
    std::string prefix_;
};

// What one pass computes on. Each matrix but `attention` has one row for each token of the batch.
struct Encoder::Batch {
    std::span<const std::vector<std::int32_t>> texts;
    // The states carry over from layer to layer; the others are written anew in each layer before
    // they are read, so they may start uninitialised.
    Scratch states, queries, keys, values, context, intermediate;
    Scratch attention;  // of one head in one text

    // Calls the work with the first row and the ids of each text.
    template <typename Work>
    void for_each_text(Work&& work) const {
        // Texts of 5, 3 and 7 ids start at rows 0, 5 and 8.
        std::size_t first = 0;
        for (const auto& ids : texts) {
            work(first, ids);
            first += ids.size();
        }
    }
};

Encoder::Encoder(const Config& config, Weights& weights) : config_(config) {
    TensorReader read(weights);
    const auto hidden = config.hidden;
    words_ = read.matrix(kWordEmbeddings, config.vocabulary, hidden);
    positions_ = read.matrix("embeddings.position_embeddings.weight", config.positions, hidden);
    token_types_ = read.matrix("embeddings.token_type_embeddings.weight", config.token_types, hidden);
    embedding_norm_ = read.norm("embeddings.LayerNorm", hidden);
    for (std::size_t index = 0; index < config.layers; ++index) {
        const auto layer = fmt::format("encoder.layer.{}.", index);
        layers_.push_back({.query = read.dense(layer + "attention.self.query", hidden, hidden),
                           .key = read.dense(layer + "attention.self.key", hidden, hidden),
                           .value = read.dense(layer + "attention.self.value", hidden, hidden),
                           .attention_output = read.dense(layer + "attention.output.dense", hidden, hidden),
                           .attention_norm = read.norm(layer + "attention.output.LayerNorm", hidden),
                           .intermediate = read.dense(layer + "intermediate.dense", config.intermediate, hidden),
                           .output = read.dense(layer + "output.dense", hidden, config.intermediate),
                           .output_norm = read.norm(layer + "output.LayerNorm", hidden)});
    }
}

// Computes input * weight^T + bias. The bias is laid into each output row first and the product is
// added to it, so the output must not overlap the input.
void Encoder::apply(const Dense& dense, ConstMatrix input, Matrix output) {
    for (std::size_t token = 0; token < output.rows; ++token)
        std::copy_n(dense.bias, output.columns, output.row(token).begin());
    multiply(input, dense.weight, output, {.transpose_right = true, .add_to_result = true});
}

void Encoder::normalise(const Norm& norm, Matrix states) const {
    for (std::size_t token = 0; token < states.rows; ++token)
        layer_norm(states.row(token), norm.scale, norm.shift, config_.layer_norm_epsilon);
}

// The residual step: the states become norm(states + dense(input)).
void Encoder::add_and_normalise(const Dense& dense, const Norm& norm, ConstMatrix input, Matrix states) const {
    // The bias and the product go straight into the states, which already hold the residual, so no
    // matrix is needed for the sum. The input must be a different matrix, because the states
    // change before it is read.
    for (std::size_t token = 0; token < states.rows; ++token) add(states.row(token), {dense.bias, states.columns});
    multiply(input, dense.weight, states, {.transpose_right = true, .add_to_result = true});
    normalise(norm, states);
}

// Each id picks a row of the word table directly, so it must lie below the vocabulary size, and a
// text may have no more ids than there are positions. Positions count from 0 in each text,
// wherever its rows lie in the batch. Each token gets type 0.
void Encoder::look_up(std::span<const std::int32_t> ids, Matrix states) const {
    for (std::size_t position = 0; position < ids.size(); ++position) {
        const auto state = states.row(position);
        std::ranges::copy(words_.row(static_cast<std::size_t>(ids[position])), state.begin());
        add(state, token_types_.row(0));
        add(state, positions_.row(position));
    }
    normalise(embedding_norm_, states);
}

// Lets the tokens of one text attend to each other. Rows of other texts are never touched, so no
// mask is needed. With a hidden size of 384 and 12 heads, each head has 32 columns, and head 2
// works on columns 64 to 95.
void Encoder::attend(Batch& batch, std::size_t first_token, std::size_t tokens) const {
    const std::size_t width = config_.hidden / config_.heads;
    // A view of the shared buffer, packed to this text's size: 3 tokens use its first 9 numbers,
    // even if the longest text needs more.
    const Matrix attention{batch.attention.data, tokens, tokens};
    for (std::size_t head = 0; head < config_.heads; ++head) {
        const auto part = [&](Matrix all) {
            return all.some_rows(first_token, tokens).some_columns(head * width, width);
        };
        // Entry (i, j) scores how much token i takes from token j. The factor keeps the scores
        // from growing with the width, which would push softmax towards a single token; a width of
        // 64 gives 1/8.
        multiply(part(batch.queries), part(batch.keys), attention,
                 {.transpose_right = true, .factor = 1 / std::sqrt(static_cast<float>(width))});
        // Row by row, so that the shares each token gives out sum to 1.
        for (std::size_t token = 0; token < tokens; ++token) softmax(attention.row(token));
        multiply(attention, part(batch.values), part(batch.context));
    }
}

// Queries, keys and values must all be computed before the first add_and_normalise, which
// overwrites the states they come from. The second half then starts from the states that attention
// has updated.
void Encoder::run_layer(const Layer& layer, Batch& batch) const {
    apply(layer.query, batch.states, batch.queries);
    apply(layer.key, batch.states, batch.keys);
    apply(layer.value, batch.states, batch.values);
    batch.for_each_text([&](std::size_t first, const auto& ids) { attend(batch, first, ids.size()); });
    add_and_normalise(layer.attention_output, layer.attention_norm, batch.context, batch.states);

    apply(layer.intermediate, batch.states, batch.intermediate);
    for (std::size_t token = 0; token < batch.intermediate.rows; ++token) gelu(batch.intermediate.row(token));
    add_and_normalise(layer.output, layer.output_norm, batch.intermediate, batch.states);
}

std::vector<Vector> Encoder::encode(std::span<const std::vector<std::int32_t>> texts,
                                    const std::stop_token& cancel) const {
    std::size_t tokens = 0, longest = 0;
    for (const auto& ids : texts) {
        tokens += ids.size();
        longest = std::max(longest, ids.size());
    }
    const auto hidden = config_.hidden;
    // Sized once for the whole pass: texts of 5 and 3 ids give 8 rows, and an attention matrix of
    // 5 by 5 that each head and text reuses.
    Batch batch{.texts = texts,
                .states = {tokens, hidden},
                .queries = {tokens, hidden},
                .keys = {tokens, hidden},
                .values = {tokens, hidden},
                .context = {tokens, hidden},
                .intermediate = {tokens, config_.intermediate},
                .attention = {longest, longest}};

    batch.for_each_text(
        [&](std::size_t first, const auto& ids) { look_up(ids, batch.states.some_rows(first, ids.size())); });
    for (const auto& layer : layers_) {
        // Tested before each layer, so a cancellation waits for one layer at most. A flag raised
        // during the last layer no longer stops the pass.
        if (cancel.stop_requested()) throw Error("cancelled");
        run_layer(layer, batch);
    }
    std::vector<Vector> vectors;
    batch.for_each_text([&](std::size_t first, const auto& ids) {
        vectors.push_back(unit_mean(batch.states.some_rows(first, ids.size())));
    });
    return vectors;
}

}  // namespace tavro::embedding
