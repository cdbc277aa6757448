#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json_view.h"
#include "base/sealed_file.h"
#include "net/answers.h"
#include "net/http.h"
#include "policy/caller.h"
#include "state/server_state.h"
#include "store/people.h"

// The frame of every HTTP route: what a row of the route table says, and what its handler receives.
namespace tavro {

// Whom the administration guard lets pass beside the administrator, who always passes.
enum class Passes {
    administrator,  // nobody else
    managers,       // people with both `destructive` and `schema`
    readers,        // people with `read`, and managers
};

// What the frame records of the calls that pass the guard.
enum class Audit {
    nothing,
    refusals,  // the operation records what it changes, and one change is one entry
    everything,
};

struct Guard {
    // A route whose row names no guard is closed to all.
    enum class Kind { closed, open, service, local, admin, provision } kind = Kind::closed;
    Passes passes = Passes::administrator;  // for admin
    std::string_view action = "";
    Audit audit = Audit::nothing;
};
inline constexpr Guard kOpen{Guard::Kind::open};
inline constexpr Guard kService{Guard::Kind::service};
inline constexpr Guard kLocal{Guard::Kind::local};
inline constexpr Guard kProvision{Guard::Kind::provision};
constexpr Guard admin(Passes passes, std::string_view action) { return {Guard::Kind::admin, passes, action}; }
constexpr Guard audited_admin(Passes passes, std::string_view action) {
    return {Guard::Kind::admin, passes, action, Audit::everything};
}
constexpr Guard self_audited_admin(Passes passes, std::string_view action) {
    return {Guard::Kind::admin, passes, action, Audit::refusals};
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
    bytes,      // in `bytes`, encrypted on the disk
    file,       // in `file`, which is written only after guard, workspace and `check_head` have passed
    websocket,  // a request that asks for no WebSocket is refused before the guard
};

// One request that passed its guard. What a handler reaches is decided by the type that it takes: this one and the
// three below. Those that reach whole stores serve no route that people may call (`check_reach`).
struct RouteCall {
    const SharedServices& server;
    const net::Request& request;
    const std::vector<std::string>& path;  // the texts of the {..} segments, in order
    const JsonView body;                   // of the routes that take JSON
    const std::string_view text = {};      // the body of any other route
    const SealedFile* const bytes = nullptr;
    const TemporaryFile* const file = nullptr;

    std::string header(std::string_view name) const;
    std::string query(std::string_view key) const;
};

// For whatever shows or changes what one workspace holds.
struct WorkspaceCall : RouteCall {
    // Whoever passed the guard, which has judged that they may look: a person sees what their hidden entries and access
    // policies leave them, the administrator and the window's owner everything.
    const Caller& caller;
    const bool by_administrator;
};

// For what concerns more than a workspace: provisioning, the account, this machine, and doors with a key of their own.
struct ServerCall : RouteCall {
    ServerState& state;
};

// For what decides who may enter a workspace, and for its file as a whole. Serves the administrator, and in the window
// the person whose machine this is.
struct AdministratorCall : ServerCall {
    Store& store;
};

// What a handler answers: a JSON value with status 200, or a whole response.
struct Answer {
    template <typename T>
    requires std::is_convertible_v<T, Json> &&(!std::is_same_v<std::decay_t<T>, net::Response>)Answer(T&& value)
        : response(net::json_answer(std::forward<T>(value))) {}
    Answer(net::Response whole) : response(std::move(whole)) {}
    net::Response response;
};

using PlainHandler = Answer (*)(RouteCall&);
using WorkspaceHandler = Answer (*)(WorkspaceCall&);
using AdministratorHandler = Answer (*)(AdministratorCall&);
using ServerHandler = std::function<Answer(ServerCall&)>;
using RouteHandler = std::variant<PlainHandler, WorkspaceHandler, AdministratorHandler, ServerHandler>;

struct Route {
    std::string_view methods;  // apart by blanks; "*" for any. GET answers HEAD too.
    std::string_view path;     // a segment in braces takes any one segment; {name:integer} refuses all but an integer
    Guard guard;
    RouteHandler handle;
    struct Options {
        Body body = Body::none;
        Failure failure = Failure::refusal;
        std::size_t body_limit = 2 * 1024 * 1024;
        bool in_place = false;  // answers on the event loop: only for what never waits
        // With this, guard and workspace are checked from the head, and then this function. A refusal, or what the
        // function throws, is answered without reading the body. Gives the person whose body it is, if it is anybody's.
        std::string (*check_head)(ServerCall&) = nullptr;
    } options = {};
};

// Refuses a route whose handler reaches further than those whom its guard lets pass.
void check_reach(const Route& route);

// A header's value, trimmed; empty when it is missing or holds a byte that is neither visible ASCII nor a tab.
std::string header_text(const net::Request& request, std::string_view name);
// The digest of the bearer token; that of the empty text when there is none.
Digest bearer_digest(const net::Request& request);
// The workspace that a request addresses, by name.
std::string request_workspace(ServerState& server, const net::Request& request);

}  // namespace tavro
