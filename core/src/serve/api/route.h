#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_view.h"
#include "net/answers.h"
#include "net/http.h"
#include "policy/caller.h"
#include "state/server_state.h"
#include "store/people.h"

// The frame of every HTTP route: what a row of the route table says, and what its handler receives.
namespace tavro {

// Who passed the administration guard: the administrator, or a person acting through the service token.
struct Requester {
    std::optional<Person> person;  // as stored in the workspace in which the guard judged

    bool administrator() const { return !person; }
    bool manages() const { return !person || (person->may("destructive") && person->may("schema")); }
    // The name that writes and audit entries carry.
    std::string actor() const { return person ? person->email : "admin"; }
};

struct Guard {
    enum class Kind { open, service, local, admin, provision } kind = Kind::open;
    // For admin. Level 0: `read`, or `destructive` with `schema`; 1: both of these; 2: the administrator alone.
    int level = 2;
    std::string_view action = "";
    bool audited = false;
    bool in_default_workspace = false;  // for rights and audit, whatever workspace the request names
};
inline constexpr Guard kOpen{};
inline constexpr Guard kService{Guard::Kind::service};
inline constexpr Guard kLocal{Guard::Kind::local};
inline constexpr Guard kProvision{Guard::Kind::provision};
constexpr Guard admin(int level, std::string_view action) { return {Guard::Kind::admin, level, action, false}; }
constexpr Guard audited_admin(int level, std::string_view action) { return {Guard::Kind::admin, level, action, true}; }
// For a route that works in the default workspace, where rights in another one must count for nothing.
constexpr Guard in_default(Guard guard) {
    guard.in_default_workspace = true;
    return guard;
}

// How an operation's error text is answered.
enum class Failure {
    refusal,       // 400 with the text
    server_error,  // 500 with the text
    bare,          // 500 without it
};

enum class Body {
    none,
    json,
    bytes,
    file,       // in `request.body_file`, which is written only after guard, workspace and `check_head` have passed
    websocket,  // a request that asks for no WebSocket is refused before the guard
};

// One request that passed its guard.
struct RouteCall {
    ServerState& server;
    const net::Request& request;
    std::vector<std::string> path;  // the texts of the {..} segments, in order
    Requester requester = {};
    Store* store = nullptr;  // of the routes that work in the request's workspace
    JsonView body = {};      // of the routes that take JSON

    // Whoever passed the guard, as the reader of what the route shows of a workspace: a person sees what their hidden
    // entries and access policies leave them, the administrator everything. The guard has judged their right to look.
    Caller reader(Store& of) const;

    std::string header(std::string_view name) const;
    std::string query(std::string_view key) const;
};

// What a handler answers: a JSON value with status 200, or a whole response.
struct Answer {
    template <typename T>
    requires std::is_convertible_v<T, Json> &&(!std::is_same_v<std::decay_t<T>, net::Response>)Answer(T&& value)
        : response(net::json_answer(std::forward<T>(value))) {}
    Answer(net::Response whole) : response(std::move(whole)) {}
    net::Response response;
};

using RouteHandler = std::function<Answer(RouteCall&)>;

struct Route {
    std::string_view methods;  // apart by blanks; "*" for any. GET answers HEAD too.
    std::string_view path;     // a segment in braces takes any one segment; {name:integer} refuses all but an integer
    Guard guard;
    RouteHandler handle;
    struct Options {
        bool in_workspace = false;  // opens the workspace that the request names
        Body body = Body::none;
        Failure failure = Failure::refusal;
        std::size_t body_limit = 2 * 1024 * 1024;
        bool in_place = false;  // answers on the event loop: only for what never waits
        // With this, guard and workspace are checked from the head, and then this function. A refusal, or what the
        // function throws, is answered without reading the body.
        void (*check_head)(RouteCall&) = nullptr;
    } options = {};
};

// A header's value, trimmed; empty when it is missing or holds a byte that is neither visible ASCII nor a tab.
std::string header_text(const net::Request& request, std::string_view name);
// The digest of the bearer token; that of the empty text when there is none.
Digest bearer_digest(const net::Request& request);
// The workspace that a request addresses, by name.
std::string request_workspace(ServerState& server, const net::Request& request);

}  // namespace tavro
