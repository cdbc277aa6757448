#include "store/layout.h"

#include "base/crypto.h"
#include "base/text.h"

namespace tavro {

const std::filesystem::path& WorkspaceLayout::file_for(std::string_view master_key) const {
    std::error_code ignored;
    const bool is_raw_key = unhex(trim(master_key)).value_or("").size() == 32;
    return is_raw_key && !std::filesystem::exists(single, ignored) ? in_folder : single;
}

}  // namespace tavro
