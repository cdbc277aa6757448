#include "support/stand_in.h"

#include "link/pkce.h"
#include "support/eventually.h"
#include "support/programs.h"

namespace tavro::test {

void StandInProcess::restart(const std::string& account) {
    const auto port = address_.empty() ? "0" : address_.substr(address_.rfind(':') + 1);
    const auto log = folder_.path() / "output.log";
    child_.reset();
    // The old process is gone by now and its output is cleared, as an address line left from it
    // could end the wait below too early.
    write_file(log, "");
    child_.emplace(Child::Options{
        .arguments = {built_file("tavro-stand-in"), "--port", port, "--state", state(), "--account", account},
        .log = log});
    std::string output;
    // The line break shows that the address is complete. Other text, or none in time, becomes the
    // error.
    if (!eventually([&] { return (output = read_file(log)).ends_with('\n'); }) || !output.starts_with("http://"))
        throw Error("the stand-in did not start: " + output);
    address_ = output.substr(0, output.find('\n'));
}

Environment StandInProcess::server_environment(Environment more) const {
    more.insert(
        {{"CORE_LOCAL", "1"}, {"TAVRO_GATEWAY_AUTH", url()}, {"TAVRO_OPEN_CMD", source_file("tests/support/browser")}});
    return more;
}

net::Response StandInProcess::send(const std::string& method, const std::string& path, const std::string& token,
                                   const Json& body) {
    net::ClientRequest request{
        .method = method, .url = url(path), .body = body.is_null() ? "" : json_text(body), .timeout = kPatience};
    if (!token.empty()) request.headers.add("authorization", "Bearer " + token);
    return client_.send(request);
}

net::Response StandInProcess::post_form(const std::string& path, const net::FormFields& fields) {
    return client_.send({.method = "POST", .url = url(path), .body = net::form_encode(fields), .timeout = kPatience});
}

Json StandInProcess::tokens() {
    // The code is read from the redirect's location header, so nothing has to listen here.
    const std::string back = "http://127.0.0.1/callback";
    const auto pkce = make_pkce(36);
    const auto client = parse_json(send("POST", "/register", {}, {{"redirect_uris", {back}}}).body).value();
    net::FormFields fields = {{"client_id", client.at("client_id")}, {"redirect_uri", back}};
    const auto redirect =
        send("GET", "/oauth/authorize?response_type=code&code_challenge_method=S256&code_challenge=" + pkce.challenge +
                        "&" + net::form_encode(fields));
    fields.insert(fields.end(), {{"grant_type", "authorization_code"},
                                 {"code", redirect_field(redirect, "code")},
                                 {"code_verifier", pkce.verifier}});
    return parse_json(post_form("/oauth/token", fields).body).value();
}

// A missing location, an unreadable address and a missing field all give the same empty string.
std::string redirect_field(const net::Response& redirect, std::string_view name) {
    const auto target = net::Url::parse(redirect.headers.find("location").value_or(""));
    return target ? net::query_value(target->query().value_or(""), name).value_or("") : "";
}

Json link_status(ServerProcess& server) {
    return parse_json(server.send("GET", "/local/status", kServiceToken).body).value();
}

void sign_in(ServerProcess& server) {
    server.send("POST", "/local/login", kServiceToken);
    Json status;
    const bool settled = eventually([&] {
        status = link_status(server);
        // No longer pending is not enough, since the relay may still be connecting. An error ends
        // the wait early.
        return status["pending"] == false && (status["relay"] == "connected" || status["error"] != "");
    });
    if (!settled || status["error"] != "") throw Error("the server did not sign in: " + json_text(status));
}

}  // namespace tavro::test
