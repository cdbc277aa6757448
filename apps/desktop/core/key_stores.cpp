/*
 * Puts the KeyStore interface on top of the keychain helpers. One class serves all the items, and
 * the factories at the end give it what differs: the name, the expected length and the sentences
 * for its errors. Reading turns a failure into an absent value, while writing and deleting throw,
 * so a caller that changes an item can't miss that it failed.
 */
#include "core/key_stores.h"

#include "base/error.h"
#include "base/keychain.h"

namespace tavro::desktop {

namespace {

class KeychainStore : public KeyStore {
  public:
    struct Item {
        KeychainName name;
        std::optional<std::size_t> length;  // absent: any text but the empty one
        const char* not_stored;
        const char* not_deleted;
    };
    explicit KeychainStore(Item item) : item_(std::move(item)) {}

    std::optional<std::string> get() override {
        try {
            auto value = keychain_find(item_.name).secret.value_or("");
            // Empty text counts as no item, and so does text of the wrong length when the item has
            // a fixed one, so a damaged value is never handed on as a key.
            if (value.empty() || (item_.length && value.size() != *item_.length)) return std::nullopt;
            return value;
        } catch (const Error&) {
            return std::nullopt;
        }
    }

    void put(const std::string& value) override {
        if (!keychain_put(item_.name, value)) throw Error(item_.not_stored);
    }

    void remove() override {
        if (!keychain_delete(item_.name)) throw Error(item_.not_deleted);
    }

    std::optional<bool> exists() override {
        try {
            return keychain_exists(item_.name);
        } catch (const Error&) {
            // Absent and not false: a keychain that gives no answer must not look like one without
            // the item.
            return std::nullopt;
        }
    }

  private:
    const Item item_;
};

// Leaves `length` unset, so `get` accepts any text that is not empty.
std::unique_ptr<KeyStore> vault_item(const char* account) {
    return std::make_unique<KeychainStore>(
        KeychainStore::Item{.name = {.service = kProtectedKeyService, .account = account, .label = "Tavro (protected)"},
                            .not_stored = "the keychain refused the item",
                            .not_deleted = "the item was not deleted"});
}

}  // namespace

std::unique_ptr<KeyStore> plain_item() {
    return std::make_unique<KeychainStore>(KeychainStore::Item{.name = {.service = kPlainKeyService},
                                                               .length = kMasterKeyLength,
                                                               .not_stored = "the keychain refused the key",
                                                               .not_deleted = "the old item was not deleted"});
}

std::unique_ptr<KeyStore> protected_item() { return vault_item("master-key"); }

std::unique_ptr<KeyStore> slug_item() { return vault_item(kShareSlugAccount); }

}  // namespace tavro::desktop
