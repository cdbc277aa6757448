#include "core/account_vault.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/crypto.h"
#include "base/text.h"
#include "base/wrapped_key.h"
#include "core/attempt.h"
#include "core/paths.h"

namespace tavro::desktop {

namespace {

constexpr std::size_t kShareBytes = 32;
constexpr std::size_t kVaultIdBytes = 6;
constexpr std::size_t kSlugNameLength = 40;

}  // namespace

std::string slug_for(const std::filesystem::path& app_folder, std::string_view workspace) {
    auto name = lower(workspace);
    RE2::GlobalReplace(&name, "[^0-9a-z_-]", "");
    // An id that was not kept still serves, because a protected key has its slug in the keychain.
    const auto id = kept_random_hex(app_folder / "vault-id", kVaultIdBytes);
    return fmt::format("{}-{}", name.empty() ? "space" : name.substr(0, kSlugNameLength), id);
}

std::string new_share() { return base64url(random_bytes(kShareBytes)); }

AccountVault::AccountVault(std::string slug, std::unique_ptr<ShareService> shares, std::unique_ptr<KeyStore> wrap_store,
                           std::unique_ptr<KeyStore> slug_store)
    : slug_(std::move(slug)),
      shares_(std::move(shares)),
      wrap_store_(std::move(wrap_store)),
      slug_store_(std::move(slug_store)) {}

std::string AccountVault::slug_in_use() { return exists() == false ? slug_ : slug_store_->get().value_or(slug_); }

void AccountVault::protect(const std::string& master_key) {
    const auto slug = slug_in_use();
    const auto share = new_share();
    shares_->put(slug, share);
    try {
        slug_store_->put(slug);
        wrap_store_->put(wrapped_key::wrap(share, master_key));
    } catch (const Error& error) {
        // A write that is reported as failed may have arrived, and a wrapped key needs its share.
        if (exists() == false) succeeds([&] { shares_->remove(slug); });
        throw Error(fmt::format("The keychain refused the protected key ({}).", error.what()));
    }
    pending_share_ = share;
}

bool AccountVault::verify(const std::string& master_key) {
    const auto share = std::exchange(pending_share_, std::nullopt);
    const auto wrapped = wrap_store_->get();
    if (!share || !wrapped || wrapped_key::unwrap(*share, *wrapped) != master_key) return false;
    bool registered = false;
    succeeds([&] { registered = shares_->exists(slug_in_use()); });
    return registered;
}

std::variant<std::string, UnlockFailure> AccountVault::unlock(std::string_view, const std::stop_token& cancel) {
    const auto wrapped = wrap_store_->get();
    if (!wrapped) return UnlockFailure::Failed;
    const auto share = shares_->fetch(slug_store_->get().value_or(slug_), cancel);
    if (std::holds_alternative<UnlockFailure>(share)) return share;
    if (auto master_key = wrapped_key::unwrap(std::get<std::string>(share), *wrapped)) return std::move(*master_key);
    return UnlockFailure::Undecryptable;
}

// The wrapped key goes first: one that stayed without its share would lock the next start with no way in.
void AccountVault::remove() {
    const auto slug = slug_in_use();
    pending_share_.reset();
    try {
        wrap_store_->remove();
    } catch (const Error&) {
        if (wrap_store_->exists() != false) throw;
    }
    // A share or a slug that stays behind opens nothing.
    succeeds([&] { shares_->remove(slug); });
    succeeds([&] { slug_store_->remove(); });
}

}  // namespace tavro::desktop
