#include "base/credential_names.h"

#include <re2/re2.h>

namespace tavro {

bool names_credential(std::string_view name) {
    static const RE2 pattern(kCredentialNames);
    return RE2::PartialMatch(name, pattern);
}

}  // namespace tavro
