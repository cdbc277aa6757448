/*
 * Holds a table's vectors in blocks sorted by passage id and scores a query against them.
 * MatrixCache hands out the current matrix while its change counters match; otherwise it has
 * brought_up_to_date derive a new one, in which a Builder shares whole blocks, copies what is left
 * of others and appends vectors read from the store. A search that still holds an older matrix is
 * not disturbed, since blocks are constant once closed.
 */
#include "meaning/matrix.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "embedding/embedder.h"

namespace tavro {

namespace {

static_assert(std::endian::native == std::endian::little, "vectors are stored as they lie in memory");

// A changed row costs the copy of one or two blocks: 1.5 MB each with the real model.
constexpr std::size_t kBlockVectors = 1024;

// The query sets no order, and the binary searches and the includes test on this list need
// ascending ids.
std::vector<std::int64_t> sorted_passage_ids(db::Connection& db, const std::string& table) {
    std::vector<std::int64_t> ids;
    for (auto& row : db.query("SELECT id FROM _tavro_passages WHERE tbl=?", table)) ids.push_back(row.integer(0));
    std::ranges::sort(ids);
    return ids;
}

// False when the bytes are no usable vector of that length.
bool read_vector(std::string_view bytes, std::span<float> vector) {
    // The length is checked before the copy, which would otherwise overrun the target: a vector of
    // 3 floats must come as exactly 12 bytes.
    if (bytes.size() != vector.size_bytes()) return false;
    std::memcpy(vector.data(), bytes.data(), bytes.size());
    return std::isfinite(embedding::similarity(vector, vector));
}

}  // namespace

db::Blob vector_blob(std::span<const float> vector) {
    return {std::string(reinterpret_cast<const char*>(vector.data()), vector.size_bytes())};
}

struct MeaningMatrix::Block {
    std::vector<std::int64_t> ids;  // ascending, and never empty
    std::vector<float> numbers;

    std::span<const float> vector(std::size_t index) const {
        // The dimension is derived, not stored: 3 ids with 12 numbers give 4, so index 2 covers
        // numbers 8 to 11. The division relies on a block having at least one id.
        const auto dimension = numbers.size() / ids.size();
        return std::span(numbers).subspan(index * dimension, dimension);
    }
};

// Takes blocks and single vectors in the order of their ids.
class MeaningMatrix::Builder {
  public:
    void share(std::shared_ptr<const Block> block) {
        // The vectors appended so far have lower ids than the shared block, so they must be closed
        // off before it.
        close_block();
        blocks_.push_back(std::move(block));
    }

    void append(std::int64_t id, std::span<const float> vector) {
        open_.numbers.reserve(kBlockVectors * vector.size());
        open_.numbers.insert(open_.numbers.end(), vector.begin(), vector.end());
        open_.ids.push_back(id);
        if (open_.ids.size() == kBlockVectors) close_block();
    }

    std::vector<std::shared_ptr<const Block>> finish() {
        close_block();
        return std::move(blocks_);
    }

  private:
    void close_block() {
        if (open_.ids.empty()) return;
        // A block closed early, before a shared one or at the end, gives back the unused part of
        // its reserve.
        open_.numbers.shrink_to_fit();
        blocks_.push_back(std::make_shared<const Block>(std::exchange(open_, {})));
    }

    std::vector<std::shared_ptr<const Block>> blocks_;
    Block open_;
};

MeaningMatrix MeaningMatrix::brought_up_to_date(db::Connection& db, const std::string& table) const {
    const db::Transaction one_snapshot(db);
    const auto ids = sorted_passage_ids(db, table);

    Builder builder;
    for (const auto& block : blocks_) {
        // The part of the table's ids that lies within this block's range. With ids 2, 3, 5, 9, 12
        // and a block of 3, 5, 9 it is 3, 5, 9, and the block can be shared; were 5 gone, only 3
        // and 9 would be copied.
        const std::span alive(std::ranges::lower_bound(ids, block->ids.front()),
                              std::ranges::upper_bound(ids, block->ids.back()));
        // The last block takes the new vectors, or every indexed row would add a block.
        if (block != blocks_.back() && std::ranges::includes(alive, block->ids)) {
            builder.share(block);
            continue;
        }
        for (std::size_t index = 0; index < block->ids.size(); ++index)
            if (std::ranges::binary_search(alive, block->ids[index]))
                builder.append(block->ids[index], block->vector(index));
    }

    auto stored = db.prepare("SELECT vec FROM _tavro_vectors WHERE id=?");
    std::vector<float> vector(dimension_);
    // A passage whose vector is missing or unusable is skipped here, yet last_id_ still moves past
    // it, so later updates do not look at it again.
    for (auto id = std::ranges::upper_bound(ids, last_id_); id != ids.end(); ++id) {
        if (stored.bind_all(*id).step() && read_vector(stored.view(0), vector)) builder.append(*id, vector);
        stored.reset();
    }

    MeaningMatrix next(dimension_);
    // Never falls: if 40 was the last id and the newest passage left is 35, it stays 40.
    next.last_id_ = ids.empty() ? last_id_ : std::max(last_id_, ids.back());
    next.blocks_ = builder.finish();
    return next;
}

std::vector<Candidate> MeaningMatrix::scores(std::span<const float> query) const {
    std::vector<Candidate> candidates;
    for (const auto& block : blocks_)
        for (std::size_t index = 0; index < block->ids.size(); ++index)
            candidates.push_back({embedding::similarity(query, block->vector(index)), block->ids[index]});
    return candidates;
}

MatrixCache::Table& MatrixCache::entry(const std::string& table) {
    const std::lock_guard lock(mutex_);
    return tables_[table];
}

std::shared_ptr<const MeaningMatrix> MatrixCache::matrix(Store& store, const std::string& table,
                                                         std::size_t dimension) {
    Table& cached = entry(table);
    const std::lock_guard lock(cached.mutex);
    cached.used = std::chrono::steady_clock::now();
    // A matrix of another dimension cannot be extended, so the update then starts from an empty
    // one and reads every vector.
    const bool usable = cached.matrix && cached.matrix->dimension() == dimension;
    // Compares with the changes begun, not ended. With 5 begun and 4 ended, a read records 4, so
    // each search reads again until one has read after the fifth ended.
    if (usable && cached.changes_begun == cached.changes_in_matrix) return cached.matrix;

    // A change that is still under way may be missed by this read, so only those that have ended count as read.
    const std::uint64_t changes = cached.changes_ended;
    const MeaningMatrix empty(dimension);
    cached.matrix = std::make_shared<const MeaningMatrix>(
        (usable ? *cached.matrix : empty).brought_up_to_date(*store_reader(store), table));
    cached.changes_in_matrix = changes;
    return cached.matrix;
}

MatrixCache::Change::Change(MatrixCache& cache, const std::string& table) : table_(cache.entry(table)) {
    ++table_.changes_begun;
}

MatrixCache::Change::~Change() { ++table_.changes_ended; }

void MatrixCache::forget_dropped_tables(Store& store) {
    const std::lock_guard lock(mutex_);
    for (auto& [name, table] : tables_) {
        // A write must not wait for a search that reads a matrix; the next call sees to that one.
        const std::unique_lock idle(table.mutex, std::try_to_lock);
        // Only the matrix goes; the entry and its counters stay, and a later search finds no
        // matrix and reads anew.
        if (idle && table.matrix && store_reader(store)->count("SELECT 1 FROM _tavro_meaning WHERE tbl=?", name) == 0)
            table.matrix.reset();
    }
}

bool MatrixCache::forget_unused(std::chrono::steady_clock::time_point since) {
    bool found = false;
    const std::lock_guard lock(mutex_);
    for (auto& [name, table] : tables_) {
        const std::unique_lock idle(table.mutex, std::try_to_lock);
        // A table whose mutex is taken is in use at this moment, so it is passed over like one
        // used after the given time.
        if (!idle || !table.matrix || table.used > since) continue;
        table.matrix.reset();
        found = true;
    }
    return found;
}

}  // namespace tavro
