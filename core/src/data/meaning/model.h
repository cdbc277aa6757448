#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string_view>

#include "store/store.h"

namespace tavro {

namespace embedding {
class Embedder;
}

// Holds one folder for each installed extension, named by its id.
inline std::filesystem::path extensions_folder(const Store& store) { return store.data_dir() / "extensions"; }

// The extension that brings the model, and the model.
inline constexpr std::string_view kMeaningExtension = "semantic_search";
inline constexpr std::string_view kMeaningModelName = "paraphrase-multilingual-MiniLM-L12-v2";

// Whether the model is there. All workspaces of a server share a data folder, and so the model's files.
bool meaning_installed(const Store& store);

// Holds the one loaded model of a server.
class ModelSlot {
  public:
    using Model = std::shared_ptr<const embedding::Embedder>;

    // Loads the model unless it is held already. Fails with a sentence that tells the person what to do.
    Model load(const Store& store);
    bool last_load_failed() const { return last_load_failed_; }

    // The model is closed as soon as those who use it have finished.
    void release();

  private:
    // Held for the whole of a load, so that two who need the model at once load it once.
    std::mutex mutex_;
    Model model_;
    std::atomic<bool> last_load_failed_ = false;
};

}  // namespace tavro
