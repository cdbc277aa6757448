#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "store/store.h"

// The vectors of the passages in memory, where a search compares its query with all of a table. A stored vector is its
// 32-bit floats, little-endian, and has the id of its passage, which is never used again.
namespace tavro {

db::Blob vector_blob(std::span<const float> vector);

struct Candidate {
    float score;
    std::int64_t passage_id;
};

// The vectors of one workspace. Each search reads those that are not known yet.
class VectorCache {
  public:
    // The similarity of every passage of the table to the query, in the order of the rows' keys: ids would tell which
    // rows were changed last. A vector of another length, or with a number that is not finite, is left out.
    std::vector<Candidate> scores(Store& store, const std::string& table, std::span<const float> query);

    // Frees the tables that no search has used since then. False when there was none.
    bool forget_unused(std::chrono::steady_clock::time_point since);

  private:
    struct Table {
        std::mutex mutex;
        std::unordered_map<std::int64_t, std::vector<float>> vectors;  // by the ids of their passages
        std::chrono::steady_clock::time_point used;
    };

    std::mutex mutex_;
    std::map<std::string, Table> tables_;  // entries are never erased, so references to them hold
};

}  // namespace tavro
