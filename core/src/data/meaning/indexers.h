#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "meaning/model.h"
#include "store/store.h"

namespace tavro {

class Indexer;

// What search by meaning keeps in a server's memory: the model, and an Indexer for each workspace that has used it.
// Without the extension there is neither. The stores must outlive this.
class Indexers {
  public:
    explicit Indexers(std::stop_token server_stop) : server_stop_(std::move(server_stop)) {}

    ModelSlot::Model model(const Store& store) { return model_.load(store); }
    std::shared_ptr<Indexer> of(Store& store);

    // Wakes the workspace's indexer when the extension is installed and rows wait for it. A failure is logged.
    void nudge(Store& store) noexcept;
    // The same for a caller that comes every few seconds: it does not try again a model that has failed to load.
    void watch(Store& store) noexcept;

    // Frees the vectors that no search has used for so long; the next search reads them again. False when there were
    // none.
    bool free_unused_vectors(std::chrono::steady_clock::duration unused);

    // For an extension that has been removed: stops the indexers, lets go of the model and the vectors, and empties
    // the index of this workspace, which the next model builds anew. A search that is under way keeps what it holds.
    void clear(Store& store);

  private:
    const std::stop_token server_stop_;
    ModelSlot model_;
    std::mutex cores_;
    std::mutex mutex_;
    // Comes last, so that the threads end before the members that they use.
    std::map<std::string, std::shared_ptr<Indexer>> by_workspace_;
};

}  // namespace tavro
