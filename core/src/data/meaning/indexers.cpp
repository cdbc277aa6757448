#include "meaning/indexers.h"

#include <spdlog/spdlog.h>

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
        const auto indexer = of(store);
        if (store_reader(store)->count("SELECT EXISTS(SELECT 1 FROM _tavro_meaning_dirty)") != 0) indexer->wake();
        indexer->matrices().forget_dropped_tables(store);
    } catch (const std::exception& error) {
        spdlog::warn("the indexer of {} is not woken: {}", store.workspace(), error.what());
    }
}

void Indexers::watch(Store& store) noexcept {
    if (!model_.last_load_failed()) nudge(store);
}

void Indexers::clear(Store& store) {
    of(store)->stop();
    model_.release();
    // The stopped indexer keeps its place until the index is empty, so that no search reads the vectors into a new one.
    try {
        with_writer(store, "system", store_meaning_reset);
    } catch (const Error&) {
        forget(store);
        throw;
    }
    forget(store);
}

void Indexers::forget(const Store& store) {
    const std::lock_guard lock(mutex_);
    by_workspace_.erase(store.workspace());
}

}  // namespace tavro
