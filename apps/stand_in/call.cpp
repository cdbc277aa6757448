/*
 * Reads the parts of a request that handlers ask for, and carries a code through the browser and
 * back. redirect_with_code keeps a grant under a new code and sends the browser to the waiting
 * program, which posts the code to a handler that calls redeem_code. Bad input ends in a Refusal,
 * or in an empty text where a field is missing.
 */
#include "stand_in/call.h"

#include <fmt/format.h>

#include "link/pkce.h"

namespace tavro::stand_in {

std::string Call::query(std::string_view name) const { return net::query_value(request.query, name).value_or(""); }

std::string Call::field(std::string_view name) const { return net::query_value(request.body, name).value_or(""); }

// A header of another scheme, such as Basic, counts as no token and gives an empty text.
std::string Call::bearer_token() const {
    constexpr std::string_view kScheme = "Bearer ";
    const auto value = request.headers.find("authorization").value_or("");
    return std::string(value.starts_with(kScheme) ? value.substr(kScheme.size()) : "");
}

std::string Call::own_address() const {
    const auto& headers = request.headers;
    // A proxy in front that ends TLS reports https through x-forwarded-proto. Without that header
    // the address is plain http.
    return fmt::format("{}://{}", headers.find("x-forwarded-proto").value_or("http"),
                       headers.find("host").value_or(""));
}

Json Call::json() const {
    auto body = parse_json(request.body);
    if (!body || !body->is_object()) throw Refusal(400, "the body must be a JSON object");
    return std::move(*body);
}

net::Url loopback_address(std::string_view text) {
    const auto url = net::Url::parse(text);
    if (!url || url->scheme() != "http" || !url->host_is_loopback() || url->user_info())
        throw Refusal(400, "redirect_uri must be an http address on this machine");
    return *url;
}

net::Response redirect_back(const Call& call, std::string name, std::string value) {
    const auto target = loopback_address(call.query("redirect_uri"))
                            .with_query_fields({{std::move(name), std::move(value)}, {"state", call.query("state")}});
    return {.status = 302, .headers = {{"location", target.text()}}};
}

net::Response redirect_with_code(const Call& call, OneTime<StandIn::Code>& codes, StandIn::Code granted) {
    constexpr std::size_t kCodeBytes = 24;
    const auto code = random_token(kCodeBytes);
    // The code is stored before the redirect is built, since the program may redeem it as soon as
    // the browser arrives.
    codes.put(code, std::move(granted));
    return redirect_back(call, "code", code);
}

std::optional<Json> redeem_code(const Call& call, OneTime<StandIn::Code>& codes) {
    auto code = codes.take(call.field("code"));
    // The caller can't tell an unknown, an expired and a wrongly verified code apart: all give
    // nothing.
    if (!code || code->challenge != pkce_challenge(call.field("code_verifier"))) return std::nullopt;
    return std::move(code->grant);
}

}  // namespace tavro::stand_in
