#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <stop_token>
#include <string_view>
#include <vector>

namespace tavro::embedding {

using Vector = std::vector<float>;

// A BERT sentence encoder, read from the files config.json, tokenizer.json and model.safetensors of one folder. Any
// number of threads may use it at once; each call computes on its caller's thread alone.
class Embedder {
  public:
    // Whether the folder holds all three.
    static bool has_files(const std::filesystem::path& folder);

    // Maps the weights into memory. A missing or damaged file is an Error that tells the person what to do.
    explicit Embedder(const std::filesystem::path& folder);
    ~Embedder();

    // The length of every vector.
    std::size_t dimension() const;

    // What the model reads of a text: at most 128 ids, the two marks around the text included.
    std::vector<std::int32_t> token_ids(std::string_view text) const;

    // One vector of length 1 for each text, in their order. Fails with "the model failed on a text", and with
    // "cancelled" soon after the flag is raised.
    std::vector<Vector> embed_batch(std::span<const std::string_view> texts, const std::stop_token& cancel = {}) const;

  private:
    struct Parts;
    std::unique_ptr<const Parts> parts_;
};

// The dot product of two vectors of one length: for those of an Embedder, the cosine of their angle.
float similarity(std::span<const float> a, std::span<const float> b);

}  // namespace tavro::embedding
