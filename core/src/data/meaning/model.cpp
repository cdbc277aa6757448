/*
 * Locates the model's files below the data folder and keeps one shared copy loaded, created on
 * first need and let go on release.
 */
#include "meaning/model.h"

#include "embedding/embedder.h"

namespace tavro {

namespace {
std::filesystem::path model_folder(const Store& store) { return extensions_folder(store) / kMeaningExtension; }
}  // namespace

bool meaning_installed(const Store& store) { return embedding::Embedder::has_files(model_folder(store)); }

ModelSlot::Model ModelSlot::load(const Store& store) {
    const std::lock_guard lock(mutex_);
    if (model_) return model_;
    // Set before the constructor, which may throw: the flag then stays true and model_ stays
    // empty, so the next call tries again.
    last_load_failed_ = true;
    model_ = std::make_shared<embedding::Embedder>(model_folder(store));
    last_load_failed_ = false;
    return model_;
}

void ModelSlot::release() {
    const std::lock_guard lock(mutex_);
    model_.reset();
    last_load_failed_ = false;
}

}  // namespace tavro
