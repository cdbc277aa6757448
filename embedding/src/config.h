#pragma once

#include <cstddef>
#include <filesystem>

namespace tavro::embedding {

// The sizes of a BERT encoder. None is zero, and the heads divide the hidden size.
struct Config {
    std::size_t hidden;
    std::size_t layers;
    std::size_t heads;
    std::size_t intermediate;
    std::size_t positions;
    std::size_t token_types;
    std::size_t vocabulary;
    float layer_norm_epsilon;
};

// Refuses a file that describes a model which the encoder does not compute.
Config read_config(const std::filesystem::path& file);

}  // namespace tavro::embedding
