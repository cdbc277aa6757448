#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "store/store.h"

// The vectors of a table in memory, where a search compares its query with all of them. A stored vector is its 32-bit
// floats, little-endian, and has the id of its passage. Ids only rise and are never used again.
namespace tavro {

db::Blob vector_blob(std::span<const float> vector);

struct Candidate {
    float score;
    std::int64_t passage_id;
};

// Never changes. The next state of a table is a new matrix that shares all untouched blocks with this one.
class MeaningMatrix {
  public:
    explicit MeaningMatrix(std::size_t dimension) : dimension_(dimension) {}

    std::size_t dimension() const { return dimension_; }

    // Reads only the vectors with new ids, and drops those whose passages are gone. A vector of another length, or with
    // a number that is not finite, is left out.
    MeaningMatrix brought_up_to_date(db::Connection& db, const std::string& table) const;

    // The similarity of every passage to the query, in the order of the ids.
    std::vector<Candidate> scores(std::span<const float> query) const;

  private:
    struct Block;
    class Builder;

    std::size_t dimension_;
    std::int64_t last_id_ = 0;
    std::vector<std::shared_ptr<const Block>> blocks_;
};

// The matrices of one workspace. Each is read when a search first needs it, and again only after its table's passages
// have changed.
class MatrixCache {
    struct Table;

  public:
    std::shared_ptr<const MeaningMatrix> matrix(Store& store, const std::string& table, std::size_t dimension);

    // Must live from before a transaction that writes the table's passages until after its end, so that a search which
    // sees the committed rows never takes the matrix for current.
    class Change {
      public:
        Change(MatrixCache& cache, const std::string& table);
        ~Change();
        Change(const Change&) = delete;
        Change& operator=(const Change&) = delete;

      private:
        Table& table_;
    };

    // Frees the matrices of tables that no longer have a definition.
    void forget_dropped_tables(Store& store);
    // Frees those that no search has used since then. False when there was none.
    bool forget_unused(std::chrono::steady_clock::time_point since);

  private:
    struct Table {
        std::atomic<std::uint64_t> changes_begun = 0, changes_ended = 0;
        // Held while the matrix is read, so that searches which come together read it once.
        std::mutex mutex;
        std::shared_ptr<const MeaningMatrix> matrix;
        std::chrono::steady_clock::time_point used;
        std::uint64_t changes_in_matrix = 0;
    };
    Table& entry(const std::string& table);

    std::mutex mutex_;
    std::map<std::string, Table> tables_;  // entries are never erased, so references to them hold
};

}  // namespace tavro
