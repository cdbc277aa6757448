#pragma once

#include <cstdint>
#include <span>
#include <stop_token>
#include <vector>

#include "arithmetic.h"
#include "config.h"
#include "embedding/embedder.h"
#include "weights.h"

namespace tavro::embedding {

// The forward pass of a BERT model. The tokens of all texts of a batch are the rows of one matrix, and attention is
// computed for each text apart, so nothing is padded.
class Encoder {
  public:
    // The weights must outlive the encoder. Refuses them when a tensor is missing or does not fit the configuration.
    Encoder(const Config& config, Weights& weights);

    // For each text the mean of its tokens' last states, scaled to length 1. A text has at least one id and no more
    // than the model has positions, and every id is in its vocabulary. Fails when the flag is raised or a result is not
    // finite.
    std::vector<Vector> encode(std::span<const std::vector<std::int32_t>> texts, const std::stop_token& cancel) const;

  private:
    struct Dense {
        ConstMatrix weight;  // one row for each output
        const float* bias;
    };
    struct Norm {
        const float* scale;
        const float* shift;
    };
    struct Layer {
        Dense query, key, value, attention_output;
        Norm attention_norm;
        Dense intermediate, output;
        Norm output_norm;
    };
    class TensorReader;
    struct Batch;

    static void apply(const Dense& dense, ConstMatrix input, Matrix output);
    void normalise(const Norm& norm, Matrix states) const;
    void add_and_normalise(const Dense& dense, const Norm& norm, ConstMatrix input, Matrix states) const;
    void look_up(std::span<const std::int32_t> ids, Matrix states) const;
    void attend(Batch& batch, std::size_t first_token, std::size_t tokens) const;
    void run_layer(const Layer& layer, Batch& batch) const;

    Config config_;
    ConstMatrix words_{}, positions_{}, token_types_{};
    Norm embedding_norm_{};
    std::vector<Layer> layers_;
};

}  // namespace tavro::embedding
