#include "link/gateway_link.h"

#include <future>
#include <mutex>

namespace tavro {

// The program that opens its page may outlive it, and the link too.
class GatewayLink::SignIn {
  public:
    explicit SignIn(std::stop_token stop) : cancel(std::move(stop)) {}

    CancelFlag cancel;

    // Only the first call counts.
    void leave_to_person(const std::string& address) {
        std::call_once(told_, [&] { telling_.set_value(address); });
    }
    // Empty when there is nothing, or when it is not known within that time.
    std::string left_to_person(std::chrono::milliseconds patience = {}) {
        return address_.wait_for(patience) == std::future_status::ready ? address_.get() : "";
    }

  private:
    std::once_flag told_;
    std::promise<std::string> telling_;
    const std::shared_future<std::string> address_ = telling_.get_future().share();
};

GatewayLink::GatewayLink(const Settings& settings, net::HttpClient& http, std::stop_token stop)
    : service_token_(settings.service_token),
      stop_(std::move(stop)),
      account_({http, settings.address, /*timeout=*/std::chrono::seconds(15), stop_.token()}, settings.open,
               settings.data_dir, settings.master_key),
      relay_(settings.relay, [this](std::string_view refused) { return account_.access(refused); }, http, stop_.token(),
             {}) {}

void GatewayLink::start(int local_port) {
    local_port_ = local_port;
    if (account_.signed_in_as()) connect_relay();
}

Json GatewayLink::status() const {
    std::unique_lock lock(mutex_);
    const auto pending = pending_sign_in_;
    const auto error = sign_in_error_;
    lock.unlock();
    // The file is read second, so that a sign-in that has just succeeded never looks abandoned.
    const auto email = account_.signed_in_as();
    Json status = {{"signed_in", email.has_value()}, {"email", email.value_or("")},
                   {"pending", pending != nullptr},  {"error", error},
                   {"relay", relay_.status()},       {"service", account_.service().address()}};
    if (const auto address = pending ? pending->left_to_person() : ""; !address.empty())
        status["open_in_browser"] = address;
    return status;
}

std::string GatewayLink::start_sign_in() {
    std::unique_lock lock(mutex_);
    if (pending_sign_in_) pending_sign_in_->cancel.raise();
    const auto sign_in = pending_sign_in_ = std::make_shared<SignIn>(stop_.token());
    sign_in_error_.clear();
    sign_ins_.post([this, sign_in] { run_sign_in(sign_in); });
    lock.unlock();
    return sign_in->left_to_person(kTimeToOpen);
}

void GatewayLink::run_sign_in(const std::shared_ptr<SignIn>& sign_in) {
    std::string failure;
    try {
        account_.sign_in(/*patience=*/std::chrono::minutes(3), sign_in->cancel.token(),
                         [sign_in](const std::string& address) { sign_in->leave_to_person(address); });
        connect_relay();
    } catch (const std::exception& error) {
        failure = error.what();
    }
    sign_in->leave_to_person("");
    const std::lock_guard lock(mutex_);
    if (pending_sign_in_ != sign_in) return;
    pending_sign_in_ = nullptr;
    sign_in_error_ = std::move(failure);
}

void GatewayLink::log_out() {
    relay_.stop();
    account_.log_out();
    // A sign-in that ended while the service was being told is forgotten too, and has started the relay again.
    relay_.stop();
}

}  // namespace tavro
