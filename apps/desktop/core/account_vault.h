#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/key_vault.h"
#include "core/share_service.h"

namespace tavro::desktop {

// Splits the master key between this machine and the person's account (base/wrapped_key.h).
class AccountVault : public KeyVault {
  public:
    // The slug is the one for a key that is protected from now on. A key that is protected already keeps the slug in
    // `slug_store`, so that a renamed workspace or a lost vault-id does not lose its share.
    AccountVault(std::string slug, std::unique_ptr<ShareService> shares, std::unique_ptr<KeyStore> wrap_store,
                 std::unique_ptr<KeyStore> slug_store);

    Availability availability() override { return Availability::available; }
    std::optional<bool> exists() override { return wrap_store_->exists(); }
    void protect(const std::string& master_key) override;
    std::variant<std::string, UnlockFailure> unlock(std::string_view reason, const std::stop_token& cancel) override;
    void remove() override;
    bool has_recovery() override { return false; }
    bool verify(const std::string& master_key) override;

  private:
    std::string slug_in_use();

    const std::string slug_;
    const std::unique_ptr<ShareService> shares_;
    const std::unique_ptr<KeyStore> wrap_store_;
    const std::unique_ptr<KeyStore> slug_store_;
    // The share of the last `protect`, kept only until `verify` or `remove`.
    std::optional<std::string> pending_share_;
};

// The workspace's name, reduced to what the account service takes, and this installation's id, which is made on first
// use and kept in the file vault-id.
std::string slug_for(const std::filesystem::path& app_folder, std::string_view workspace);

std::string new_share();

}  // namespace tavro::desktop
