#include "link/account_service.h"

#include "net/url.h"

namespace tavro {

std::optional<ServiceAnswer> AccountService::send(const ServiceRequest& request) const {
    net::ClientRequest outbound{
        .method = request.method, .url = address_ + request.path, .timeout = timeout_, .cancel = stop_};
    if (!request.token.empty()) outbound.headers.add("authorization", "Bearer " + request.token);
    if (!request.json.is_null()) {
        outbound.headers.add("content-type", "application/json");
        outbound.body = json_text(request.json);
    } else if (!request.form.empty()) {
        outbound.headers.add("content-type", "application/x-www-form-urlencoded");
        outbound.body = net::form_encode(request.form);
    }
    try {
        const auto answer = http_.send(outbound);
        return ServiceAnswer{answer.status, parse_json(answer.body).value_or(Json::object())};
    } catch (const net::ClientError& error) {
        const bool gave_up = error.kind() == net::Failure::TimedOut || error.kind() == net::Failure::Cancelled;
        if (gave_up || !error.head()) return std::nullopt;
        return ServiceAnswer{error.head()->status, Json::object()};
    }
}

std::string AccountService::page(std::string_view path, const net::FormFields& query) const {
    const auto url = net::Url::parse(address_ + std::string(path));
    if (!url) throw Error("service address invalid");
    return url->with_query_fields(query).text();
}

}  // namespace tavro
