#include "link/gateway_link.h"

namespace tavro {

GatewayLink::GatewayLink(const Settings& settings, net::HttpClient& http, std::stop_token stop)
    : service_token_(settings.service_token),
      sign_in_patience_(settings.sign_in_patience),
      stop_(std::move(stop)),
      account_({http, settings.address, settings.request_timeout, stop_.token()}, settings.open, settings.data_dir,
               settings.master_key),
      relay_(settings.relay, [this] { return account_.access(); }, http, stop_.token(), {}) {}

void GatewayLink::start(int local_port) {
    local_port_ = local_port;
    if (account_.signed_in_as()) connect_relay();
}

Json GatewayLink::status() const {
    std::unique_lock lock(mutex_);
    const bool pending = pending_sign_in_ != nullptr;
    const auto error = sign_in_error_;
    lock.unlock();
    // The file is read second, so that a sign-in that has just succeeded never looks abandoned.
    const auto email = account_.signed_in_as();
    return {{"signed_in", email.has_value()},
            {"email", email.value_or("")},
            {"pending", pending},
            {"error", error},
            {"relay", relay_.status()},
            {"service", account_.service().address()}};
}

void GatewayLink::start_sign_in() {
    const std::lock_guard lock(mutex_);
    if (pending_sign_in_) pending_sign_in_->raise();
    pending_sign_in_ = std::make_shared<CancelFlag>(stop_.token());
    sign_in_error_.clear();
    sign_ins_.post([this, left = pending_sign_in_] { run_sign_in(left); });
}

void GatewayLink::run_sign_in(const std::shared_ptr<CancelFlag>& left) {
    std::string failure;
    try {
        account_.sign_in(sign_in_patience_, left->token());
        connect_relay();
    } catch (const std::exception& error) {
        failure = error.what();
    }
    const std::lock_guard lock(mutex_);
    if (pending_sign_in_ != left) return;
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
