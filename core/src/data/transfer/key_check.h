#pragma once

#include "transfer/export.h"

namespace tavro {

// Whether the key does not decrypt the file's first page. It tells a wrong key from a damaged file, for which
// SQLCipher has one error. Ask it only of a file that SQLCipher has refused, so that nobody can try keys at a lower
// price.
bool key_is_wrong(const TransferFile& file);

}  // namespace tavro
