/*
 * Turns vectors into stored bytes and back, and scores a table's passages against a query from a
 * cache in memory. Each search rebuilds its table's cache from the passages now in the store and
 * reads only the vectors it lacks, while forget_unused empties tables left idle.
 */
#include "meaning/vectors.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

#include "embedding/embedder.h"

namespace tavro {

namespace {

static_assert(std::endian::native == std::endian::little, "vectors are stored as they lie in memory");

// False when the bytes are no usable vector of that length.
bool read_vector(std::string_view bytes, std::span<float> vector) {
    if (bytes.size() != vector.size_bytes()) return false;
    std::memcpy(vector.data(), bytes.data(), bytes.size());
    // One NaN or infinity among the numbers carries through to the similarity of the vector with
    // itself, so one test covers them all.
    return std::isfinite(embedding::similarity(vector, vector));
}

}  // namespace

db::Blob vector_blob(std::span<const float> vector) {
    return {std::string(reinterpret_cast<const char*>(vector.data()), vector.size_bytes())};
}

std::vector<Candidate> VectorCache::scores(Store& store, const std::string& name, std::span<const float> query) {
    // mutex_ is held only to find or create the entry, so searches of different tables do not wait
    // for each other's scoring.
    auto& table = [&]() -> Table& {
        const std::lock_guard lock(mutex_);
        return tables_[name];
    }();
    const std::lock_guard lock(table.mutex);
    table.used = std::chrono::steady_clock::now();
    // Vectors move back one by one as their passages are met. Those of deleted passages stay in
    // `known` and are freed with it on return.
    auto known = std::exchange(table.vectors, {});
    auto db = store_reader(store);
    const db::Transaction one_snapshot(*db);
    auto stored = db->prepare("SELECT vec FROM _tavro_vectors WHERE id=?");
    std::vector<Candidate> candidates;
    for (auto& passage : db->query("SELECT id FROM _tavro_passages WHERE tbl=? ORDER BY row_key, id", name)) {
        const auto id = passage.integer(0);
        auto entry = known.extract(id);
        auto vector = entry.empty() ? std::vector<float>() : std::move(entry.mapped());
        if (vector.size() != query.size()) {
            vector.resize(query.size());
            stored.reset();
            // A vector that is missing or unusable is not cached, so the next search looks for it
            // again.
            if (!stored.bind_all(id).step() || !read_vector(stored.view(0), vector)) continue;
        }
        candidates.push_back({embedding::similarity(query, vector), id});
        table.vectors.emplace(id, std::move(vector));
    }
    return candidates;
}

bool VectorCache::forget_unused(std::chrono::steady_clock::time_point since) {
    bool found = false;
    const std::lock_guard lock(mutex_);
    for (auto& [name, table] : tables_) {
        // A search that is under way uses it.
        const std::unique_lock idle(table.mutex, std::try_to_lock);
        // `idle` is tested first because the fields after it may be read only under the table's
        // lock.
        if (!idle || table.vectors.empty() || table.used > since) continue;
        table.vectors.clear();
        found = true;
    }
    return found;
}

}  // namespace tavro
