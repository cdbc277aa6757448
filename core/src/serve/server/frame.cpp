#include "server/frame.h"

#include <spdlog/spdlog.h>

#include "base/text.h"
#include "db/memory.h"
#include "jobs/shares.h"
#include "net/answers.h"
#include "net/websocket.h"
#include "server/guards.h"

namespace tavro {

namespace {

using Refusal = std::optional<net::Response>;

// "application/json" or "application/<name>+json", with or without parameters.
bool is_json_type(std::string_view type) {
    const auto essence = ascii_lower(trim(type.substr(0, type.find(';'))));
    return essence == "application/json" || (essence.starts_with("application/") && essence.ends_with("+json"));
}

bool announces_body(const net::Request& head) {
    return head.headers.find("content-length") || head.headers.find("transfer-encoding");
}

net::Response failure_answer(Failure failure, std::string_view text) {
    if (failure == Failure::bare) return net::status_only(500);
    return net::json_answer({{"error", text}}, failure == Failure::refusal ? 400 : 500);
}

// Of "cannot write <file>: <cause>" the caller learns the cause alone.
std::string write_failure(const std::string& reason) {
    const auto colon = reason.rfind(": ");
    return "write: " + (colon == reason.npos ? reason : reason.substr(colon + 2));
}

// One request on its way through the frame.
class Passage {
  public:
    Passage(ServerState& server, BodyRoom& bodies, const Route& route, std::vector<std::string> path,
            const net::Request& request)
        : server_(server), bodies_(bodies), route_(route), path_(std::move(path)), request_(request) {}

    // Guard, workspace and the route's own check of the head. A request passes them once, before or after its body.
    Refusal admit() {
        if (admitted_) return std::nullopt;
        auto refusal = refuse(route_.guard, server_, request_, visitor_);
        if (refusal && refusal->status == 401) log_refused_token(server_, route_, request_);
        if (!refusal) refusal = open_workspace();
        if (!refusal && route_.options.check_head)
            refusal = failure_of([&] {
                ServerCall call{plain_call(), server_};
                sender_ = route_.options.check_head(call);
            });
        admitted_ = !refusal;
        return refusal;
    }

    // Takes the beginning of a large body while the rest arrives.
    void keep(std::string_view piece) {
        if (route_.options.body == Body::file) {
            if (!file_) file_.emplace(bodies_.files());
            return file_->append(piece);
        }
        if (!kept_) kept_.emplace(bodies_, sender_);
        kept_->append(piece);
    }

    net::Response answer() {
        auto answer = answer_with_body();
        // A large value takes a while to free, so it goes here and not with the passage, on the event loop.
        body_ = JsonView();
        json_.reset();
        return answer;
    }

    // There was no room in the memory for the body of a stranger.
    net::Response answer_without_body() {
        if (auto refusal = admit()) return std::move(*refusal);
        // Only a route that is open to all lets a stranger get this far.
        return route_.options.body == Body::none ? answer() : net::status_only(503);
    }

    // The disk does not take the body.
    net::Response answer_unkept(const std::string& reason) {
        constexpr int kInsufficientStorage = 507;
        if (auto refusal = admit()) return std::move(*refusal);
        if (route_.options.body == Body::file) return failure_answer(route_.options.failure, write_failure(reason));
        return net::json_answer({{"error", reason}}, kInsufficientStorage);
    }

  private:
    net::Response answer_with_body() {
        if (is_kept_whole()) {
            try {
                keep(request_.body);
            } catch (const Error& error) {
                return answer_unkept(error.what());
            }
        }
        auto answer = read_body();
        if (!answer) answer = admit();
        if (answer) return std::move(*answer);
        const db::WorkFor person(visitor_.person ? visitor_.person->email : "");
        const auto handle = [&](const auto& handler) { answer = answer_of(handler).response; };
        auto failure = failure_of([&] { std::visit(handle, route_.handle); });
        record_outcome(route_.guard, visitor_, join(path_, "/"), !failure && answer->status < 400);
        if (failure) return std::move(*failure);
        return marked(std::move(*answer));
    }

    // A proxy may answer in the server's place, so the pages believe a success only with this header.
    static net::Response marked(net::Response answer) {
        if (answer.later) {
            const auto finish = [later = answer.later] { return marked(later->answer()); };
            answer.later = std::make_shared<net::Later>(net::Later{answer.later->shares, finish});
        } else {
            answer.headers.add("x-tavro-answer", "1");
        }
        return answer;
    }

    bool is_kept_whole() const { return route_.options.body == Body::bytes || route_.options.body == Body::file; }

    Refusal read_body() {
        if (route_.options.body == Body::websocket) return net::websocket_refusal(request_);
        if (is_kept_whole()) return std::nullopt;
        if (kept_) whole_text_ = kept_->file().whole() + request_.body;
        text_ = kept_ ? whole_text_ : request_.body;
        if (route_.options.body != Body::json) return std::nullopt;
        if (!is_json_type(request_.headers.find("content-type").value_or("")))
            return net::plain_text(415, "Expected request with `Content-Type: application/json`");
        json_ = parse_json(text_);
        if (!json_) return net::plain_text(400, "Failed to parse the request body as JSON");
        body_ = *json_;
        return std::nullopt;
    }

    Refusal open_workspace() {
        const bool needs_store = std::holds_alternative<WorkspaceHandler>(route_.handle) ||
                                 std::holds_alternative<AdministratorHandler>(route_.handle);
        if (!needs_store || visitor_.store) return std::nullopt;
        try {
            visitor_.store = &named_workspace();
            return std::nullopt;
        } catch (const Error& error) {
            return failure_answer(Failure::refusal, error.what());
        }
    }

    Store& named_workspace() const {
        auto& registry = server_.registry;
        if (route_.guard.kind != Guard::Kind::local) return registry.workspace(request_workspace(server_, request_));
        // The window names a workspace by its slug, beside the other arguments.
        const auto slug = route_.options.body == Body::json ? body_.text("workspace") : plain_call().query("workspace");
        return registry.workspace(registry.local_workspace(slug));
    }

    RouteCall plain_call() const {
        return {.server = services_,
                .request = request_,
                .path = path_,
                .body = body_,
                .text = text_,
                .bytes = kept_ ? &kept_->file() : nullptr,
                .file = file_ ? &*file_ : nullptr};
    }

    Answer answer_of(PlainHandler handler) const {
        auto call = plain_call();
        return handler(call);
    }
    Answer answer_of(WorkspaceHandler handler) const {
        const auto caller = visiting_caller();
        WorkspaceCall call{plain_call(), caller, !visitor_.person};
        return handler(call);
    }
    Answer answer_of(AdministratorHandler handler) const {
        AdministratorCall call{{plain_call(), server_}, *visitor_.store};
        return handler(call);
    }
    Answer answer_of(const ServerHandler& handler) const {
        ServerCall call{plain_call(), server_};
        return handler(call);
    }

    // The guard has judged that the person may look, also where they lack the right `read`.
    Caller visiting_caller() const {
        if (!visitor_.person) return Caller::administrator(*visitor_.store);
        Person person = *visitor_.person;
        person.rights.insert("read");
        return {*visitor_.store, std::move(person)};
    }

    // The answer for what a function of the route throws.
    template <class Step>
    Refusal failure_of(const Step& step) const {
        try {
            step();
            return std::nullopt;
        } catch (const Error& error) {
            return failure_answer(route_.options.failure, error.what());
        } catch (const std::exception& error) {
            spdlog::error("{} {}: {}", request_.method, route_.path, error.what());
            return net::status_only(500);
        }
    }

    ServerState& server_;
    BodyRoom& bodies_;
    const SharedServices services_{server_};
    const Route& route_;
    const std::vector<std::string> path_;
    const net::Request& request_;
    std::optional<Json> json_;
    JsonView body_;
    Visitor visitor_;
    bool admitted_ = false;
    // Whose body it is. Only the head of a request that shows a token is believed.
    std::string sender_ = ascii_lower(header_text(request_, "x-tavro-person"));
    std::optional<KeptBody> kept_;
    std::optional<TemporaryFile> file_;
    std::string whole_text_;
    std::string_view text_;
};

}  // namespace

Frame::Frame(ServerState& server)
    : server_(server), bodies_(server.registry.default_store().data_dir(), server.disk_reserve) {}

net::Plan Frame::plan(const Route& route, std::vector<std::string> path, const net::Request& head) {
    const auto& options = route.options;
    // The server adds the body to this same request, so the passage sees it when the handler runs.
    const auto passage = std::make_shared<Passage>(server_, bodies_, route, std::move(path), head);
    const auto asking = route.guard.kind == Guard::Kind::service ? Asking::agent : Asking::page;
    net::Plan plan{
        .body_limit = options.body_limit,
        .in_place = options.in_place,
        .shares = request_shares(asking, header_text(head, "x-tavro-person"), header_text(head, "x-tavro-client")),
        .handle = [passage](const net::Request&) { return passage->answer(); }};
    const bool has_body = announces_body(head);
    if (options.check_head || options.body == Body::file) {
        plan.refuse = [passage](const net::Request&) { return passage->admit(); };
    } else if (has_body && !shows_token(route.guard, server_, head)) {
        plan.memory = &strangers_bodies_;
        plan.body_not_kept = [passage](const net::Request&, const std::string&) {
            return passage->answer_without_body();
        };
        return plan;
    }
    if (has_body && !options.in_place) plan.keep = [passage](std::string_view piece) { passage->keep(piece); };
    plan.body_not_kept = [passage](const net::Request&, const std::string& reason) {
        return passage->answer_unkept(reason);
    };
    return plan;
}

}  // namespace tavro
