#pragma once

#include <filesystem>
#include <string>

#include "base/json.h"
#include "store/store.h"
#include "support/peer.h"

// The files of an embedding model, for tests of search by meaning. The small model has random weights: it knows no
// meaning, but a text is closest to itself, with the score 1.
namespace tavro::test {

std::filesystem::path small_model_folder();

// Puts the small model in place and records it as installed, without a download.
void install_small_model(Store& store);

// The value of TAVRO_EXT_TEST_REGISTRY under which search by meaning has the three files of that folder, each at the
// peer's path "/<name>".
Json model_registry(const Peer& peer, const std::filesystem::path& folder = small_model_folder());
void serve_model(Peer& peer, const std::filesystem::path& folder = small_model_folder());

// A safetensors file, taken apart.
struct WeightsFile {
    Json header;
    std::string data;

    static WeightsFile read(const std::filesystem::path& file);
    // The data begins `misalignment` bytes after a multiple of 8.
    void write(const std::filesystem::path& file, std::size_t misalignment = 0) const;
};

}  // namespace tavro::test
