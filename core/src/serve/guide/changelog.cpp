#include "guide/changelog.h"

#include "base/version.h"
#include "embedded/changelog.h"

namespace tavro {

Json changelog() {
    return {{"release", kVersion}, {"engine", "core"}, {"changes", parse_json(embedded::changelog).value()}};
}

}  // namespace tavro
