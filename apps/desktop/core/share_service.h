#pragma once

#include <stop_token>
#include <string>
#include <variant>

#include "core/engine.h"
#include "core/key_vault.h"

namespace tavro::desktop {

// Keeps one share for each slug with the person's account. All but `fetch` fail with an Error.
class ShareService {
  public:
    virtual ~ShareService() = default;

    virtual void put(const std::string& slug, const std::string& share) = 0;
    virtual void remove(const std::string& slug) = 0;
    virtual bool exists(const std::string& slug) = 0;
    // Waits for the person to sign in. A raised token ends the wait as `NotFinished`.
    virtual std::variant<std::string, UnlockFailure> fetch(const std::string& slug, const std::stop_token& cancel) = 0;
};

// Reaches the account service through the running server. A share is fetched while the data are locked and no server
// runs, so `fetch` runs the server's program as `vault-unlock`, which signs the person in through the browser.
class CoreShareService : public ShareService {
  public:
    explicit CoreShareService(Engine& engine) : engine_(engine) {}

    void put(const std::string& slug, const std::string& share) override { call("put", slug, share); }
    void remove(const std::string& slug) override { call("delete", slug, nullptr); }
    bool exists(const std::string& slug) override;
    std::variant<std::string, UnlockFailure> fetch(const std::string& slug, const std::stop_token& cancel) override;

  private:
    Json call(const char* operation, const std::string& slug, const Json& share);

    Engine& engine_;
};

}  // namespace tavro::desktop
