#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <variant>

// The places where the master key can be kept, as KeyProtection knows them.
namespace tavro::desktop {

// One item of the keychain.
class KeyStore {
  public:
    virtual ~KeyStore() = default;

    // Absent when the item is missing, cannot be read or has not the form that it should have.
    virtual std::optional<std::string> get() = 0;
    // Replaces the item. Fails unless the keychain gives the value back.
    virtual void put(const std::string& value) = 0;
    // Fails when the item stays, and when there was none.
    virtual void remove() = 0;
    // Also true for an item of a locked keychain. Absent when the keychain does not answer.
    virtual std::optional<bool> exists() = 0;
};

enum class Availability { available, no_biometrics, needs_signed_build, needs_sign_in, unsupported };

enum class UnlockFailure { NotFinished, Unreachable, Undecryptable, Failed };

// Keeps the master key so that only the person gets it back. `exists`, `availability` and `has_recovery` may be called
// at any time; of the other functions only one runs at a time.
class KeyVault {
  public:
    virtual ~KeyVault() = default;

    virtual Availability availability() = 0;
    // Whether the vault holds a key. Absent when the place where it is kept does not answer.
    virtual std::optional<bool> exists() = 0;
    // Fails with the reason for the person, or with an empty text when the vault has none.
    virtual void protect(const std::string& master_key) = 0;
    // May wait for the person, who may be shown the reason. A raised token ends the wait as `NotFinished`.
    virtual std::variant<std::string, UnlockFailure> unlock(std::string_view reason, const std::stop_token& cancel) = 0;
    // Deletes the key and whatever was registered for it. After a failure the key can still be unlocked.
    virtual void remove() = 0;
    // Whether protecting with this vault also uses a recovery file.
    virtual bool has_recovery() = 0;
    // Whether the key that was just protected reads back as this one.
    virtual bool verify(const std::string& master_key) = 0;
};

// Proves a key.
class KeyOpener {
  public:
    virtual ~KeyOpener() = default;

    // True when the workspace opened with the key.
    virtual bool open(const std::string& master_key, const std::stop_token& cancel) = 0;
    // Opens the workspace again with the key of the plain item, after `open` has closed it and failed.
    virtual void open_unprotected(const std::stop_token& cancel) = 0;
};

}  // namespace tavro::desktop
