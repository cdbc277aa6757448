#pragma once

#include <memory>

#include "core/key_vault.h"

// The application's three items in the user's keychain. Each operation runs the keychain's tool.
namespace tavro::desktop {

// The master key itself, while it is not protected. The server reads the same item.
std::unique_ptr<KeyStore> plain_item();
// The wrapped master key.
std::unique_ptr<KeyStore> protected_item();
// The slug under which the account service keeps the share of the wrapped key.
std::unique_ptr<KeyStore> slug_item();

}  // namespace tavro::desktop
