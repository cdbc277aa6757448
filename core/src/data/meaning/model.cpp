#include "meaning/model.h"

#include "embedding/embedder.h"
#include "store/extension_states.h"

namespace tavro {

bool meaning_installed(Store& store) { return extension_state(store, kMeaningExtension).state == kInstalled; }

ModelSlot::Model ModelSlot::load(const Store& store) {
    const std::lock_guard lock(mutex_);
    if (model_) return model_;
    last_load_failed_ = true;
    model_ = std::make_shared<embedding::Embedder>(extensions_folder(store) / kMeaningExtension);
    last_load_failed_ = false;
    return model_;
}

void ModelSlot::release() {
    const std::lock_guard lock(mutex_);
    model_.reset();
    last_load_failed_ = false;
}

}  // namespace tavro
