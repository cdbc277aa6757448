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
    const bool pending = sign_in_pending_;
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

bool GatewayLink::start_sign_in() {
    const std::lock_guard lock(mutex_);
    if (sign_in_pending_) return false;
    sign_in_thread_.join();
    sign_in_thread_ = Thread([this] { run_sign_in(); });
    sign_in_pending_ = true;
    sign_in_error_.clear();
    return true;
}

void GatewayLink::run_sign_in() {
    std::string failure;
    try {
        account_.sign_in(sign_in_patience_, stop_.token());
        connect_relay();
    } catch (const std::exception& error) {
        failure = error.what();
    }
    const std::lock_guard lock(mutex_);
    sign_in_pending_ = false;
    sign_in_error_ = std::move(failure);
}

void GatewayLink::log_out() {
    relay_.stop();
    account_.log_out();
    // A sign-in that ended while the service was being told is forgotten too, and has started the relay again.
    relay_.stop();
}

}  // namespace tavro
