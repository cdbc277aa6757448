/*
 * Keeps one Indexer per workspace and decides when it is woken, relieved of idle vectors or ended.
 * A nudge looks for waiting rows first, so a workspace without any gets no indexer from it.
 */
#include "meaning/indexers.h"

#include <spdlog/spdlog.h>

#include <utility>

#include "meaning/definitions.h"
#include "meaning/indexer.h"

namespace tavro {

std::shared_ptr<Indexer> Indexers::of(Store& store) {
    const std::lock_guard lock(mutex_);
    auto& indexer = by_workspace_[store.workspace()];
    if (!indexer) indexer = std::make_shared<Indexer>(store, model_, cores_, server_stop_);
    return indexer;
}

void Indexers::nudge(Store& store) noexcept {
    try {
        if (!meaning_installed(store)) return;
        if (store_reader(store)->count("SELECT EXISTS(SELECT 1 FROM _tavro_meaning_dirty)") != 0 ||
            has_room_for_more(*store_reader(store)))
            of(store)->wake();
    } catch (const std::exception& error) {
        spdlog::warn("the indexer of {} is not woken: {}", store.workspace(), error.what());
    }
}

void Indexers::watch(Store& store) noexcept {
    if (!model_.last_load_failed()) nudge(store);
}

bool Indexers::free_unused_vectors(std::chrono::steady_clock::duration unused) {
    const auto since = std::chrono::steady_clock::now() - unused;
    bool found = false;
    const std::lock_guard lock(mutex_);
    // The |= does not short-circuit, so every indexer is asked even after one has freed something.
    for (const auto& [workspace, indexer] : by_workspace_) found |= indexer->vectors().forget_unused(since);
    return found;
}

void Indexers::clear(Store& store) {
    // The map is emptied under the lock, but the threads are awaited outside it, so other calls
    // are not held up. They end before the reset, or a running batch could save into the emptied
    // index.
    const auto stopped = [&] {
        const std::lock_guard lock(mutex_);
        return std::exchange(by_workspace_, {});
    }();
    for (const auto& [workspace, indexer] : stopped) indexer->stop();
    model_.release();
    with_writer(store, "system", [](db::Connection& db) {
        reset_meaning(db);
        meaning_reindex_all(db);
    });
}

}  // namespace tavro
