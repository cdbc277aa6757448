#pragma once

#include <mutex>
#include <optional>
#include <stop_token>

#include "base/cancel.h"
#include "base/error.h"
#include "link/account_service.h"
#include "link/browser.h"
#include "link/link_file.h"

namespace tavro {

// What one sign-in grants for now.
struct AccountAccess {
    std::string token;          // empty when none can be had at the moment, whatever the cause
    std::stop_token signed_in;  // raised when the account is signed out, or another sign-in takes its place
};

struct NotSignedIn : Error {
    NotSignedIn() : Error("not signed in") {}
};

// The account at the vendor that this server is signed in to, as the link file holds it. Safe to share between threads.
class VendorAccount {
  public:
    VendorAccount(AccountService service, OpenCommand open, const std::filesystem::path& data_dir,
                  std::string_view master_key)
        : service_(std::move(service)), open_(std::move(open)), file_(data_dir, master_key) {}

    const AccountService& service() const { return service_; }

    // The account's e-mail address as the service gave it; absent when nobody is signed in. Never waits.
    std::optional<Json> signed_in_as() const;

    // A token that is good for a while yet, refreshed when need be; empty when none can be had, whatever the cause.
    // When the service refuses the refresh, the account is signed out. A token that the service has just `refused` is
    // over, although the stored time may say otherwise, since our clock may have been wrong when it came.
    std::string access_token(std::string_view refused = {});
    // The same for work that goes on for long, and must end with the sign-in. Absent when nobody is signed in.
    std::optional<AccountAccess> access(std::string_view refused = {});

    // Sends the request as the account, whose token it gets, and once more with a new one when the service refuses
    // that. Absent when no answer came, also because the service was not there to renew the token. Fails with
    // NotSignedIn.
    std::optional<ServiceAnswer> send(ServiceRequest& request);

    // The list of workspaces that the service gave for that token. It is kept for the times when the service is away,
    // for as long as this account is signed in.
    void keep_workspaces(const std::string& token, const Json& list);
    // Null when none was kept.
    Json kept_workspaces() const { return member(file_.read(), "workspaces"); }

    // Sends the person's browser to the service, waits for its return and stores the account. Fails with the sentence
    // that the person is shown.
    void sign_in(std::chrono::milliseconds patience, const std::stop_token& cancel, const LeftToPerson& left);

    // Tells the service, when it can be reached, and forgets all but our registration. Fails only when the tokens are
    // still on the disk.
    void log_out();

  private:
    std::optional<ServiceAnswer> send_with_token(ServiceRequest& request);
    std::string refresh(const std::string& refresh_token);
    std::string take_registration(const std::string& redirect_uri);
    void store_account(const ServiceAnswer& tokens, const std::string& client_id);
    void save_for_sign_in(const Json& members);
    void end_sign_in();

    const AccountService service_;
    const OpenCommand open_;
    LinkFile file_;
    // Held across a refresh: the service replaces the refresh token at each use, and refuses the second user of one.
    std::mutex refreshing_;
    std::mutex switching_;
    std::optional<CancelFlag> sign_in_{std::in_place};
};

}  // namespace tavro
