// Shows that no peer and no caller can stop the server: services, sign-ins and remote servers answer with anything at
// all, while 700 calls of one person wait for a service that never answers. The good answers between the bad ones must
// arrive exactly, and another person's reads stay quick.
//
//   tavro-hostile-peers [DURATION [SEED]]      for as long as "15m" or "3h" says
//
// Without arguments it is a test: it takes 5 seconds, and draws the same answers each time.

#include <fmt/format.h>
#include <signal.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <functional>
#include <mutex>
#include <thread>

#include "base/text.h"
#include "hostile/answers.h"
#include "support/connector_spec.h"
#include "support/raw_socket.h"
#include "support/remote_peer.h"

namespace tavro::test {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr std::size_t kSilentCalls = 700;
constexpr auto kQuickRead = milliseconds(100);
// A busy machine alone can make each read slow for some seconds. One that waits for the silent service takes 20 s.
constexpr auto kLongestStall = seconds(15);
constexpr auto kLongestCall = seconds(120);

// The server under attack, and what went wrong so far.
class Target {
  public:
    Target() {
        if (!server.healthy()) throw Error("the server does not start: " + server.output());
    }

    ServerProcess server{{{"CORE_DEFAULT_RIGHTS", "read,write,schema,destructive"},
                          {"TAVRO_ALLOW_LOCAL", "1"},
                          {"TAVRO_NET_BASE_MS", "1"},
                          {"TAVRO_NET_ATTEMPTS", "1"},
                          {"TAVRO_MCP_TIMEOUT_MS", "5000"}}};
    CancelFlag over;
    std::atomic<std::size_t> good = 0, bad = 0;

    // The first fault ends the attack.
    void report(const std::string& fault) {
        const std::lock_guard lock(mutex_);
        if (fault_.empty()) fault_ = fault;
        over.raise();
    }
    std::string fault() {
        const std::lock_guard lock(mutex_);
        return fault_;
    }

  private:
    std::mutex mutex_;
    std::string fault_;
};

// A connector to one hostile server, and the agent who asks it again and again.
class Attack {
  public:
    Attack(Target& target, std::string connector, std::uint64_t seed)
        : target_(target), connector_(std::move(connector)), answers_(seed) {}
    virtual ~Attack() = default;

    void run() {
        while (!target_.over.raised()) {
            const bool is_good = answers_.below(3) == 0;
            const auto begin = Clock::now();
            auto answer = ask(is_good);
            // The connection of a bad answer may close just when the next request goes out on it, and the server sends
            // nothing but a GET twice. That connection is gone now.
            if (is_good && !has_arrived(answer) && !was_asked()) answer = ask(is_good);
            if (target_.over.raised()) return;
            const auto shown = json_text(answer).substr(0, 500);
            if (Clock::now() - begin > kLongestCall) target_.report(connector_ + " took too long: " + shown);
            if (answer == "internal server error") target_.report(connector_ + " found an unforeseen case");
            if (is_good && !has_arrived(answer)) target_.report(connector_ + " lost a good answer: " + shown);
            ++(is_good ? target_.good : target_.bad);
            peer_.forget_requests();
        }
    }

  protected:
    // Has the server ask the peer, which gives a good answer or a bad one.
    virtual Json ask(bool is_good) = 0;
    virtual bool has_arrived(const Json& answer) const = 0;
    // Whether the peer was asked for the answer that counts.
    virtual bool was_asked() const = 0;

    Json call(const std::string& tool, Json arguments = Json::object()) {
        arguments["connector"] = connector_;
        return agent_.call(tool, arguments);
    }
    void define(Json spec) {
        spec["streams"] = {stream_spec(connector_)};
        define_connector(agent_, connector_, spec);
    }
    Reply answer(const Json& value, bool is_good) { return is_good ? answers_.good(value) : answers_.bad(value); }

    Target& target_;
    const std::string connector_;
    Answers answers_;
    RemotePeer peer_;

  private:
    Agent agent_{target_.server, connector_ + "@example.com"};
};

class Service : public Attack {
  public:
    Service(Target& target, std::string connector, std::uint64_t seed) : Attack(target, std::move(connector), seed) {
        define(connector_spec(peer_.url()));
    }

  private:
    Json ask(bool is_good) override {
        record_ = {{"id", answers_.below(1'000'000)}, {"text", answers_.letters()}};
        peer_.on("/items", answer(record_, is_good));
        return call("connector_call", {{"path", "/items"}});
    }
    bool has_arrived(const Json& answer) const override { return member(answer, "json") == record_; }
    bool was_asked() const override { return !peer_.requests("/items").empty(); }

    Json record_;
};

class SignIn : public Attack {
  public:
    SignIn(Target& target, std::string connector, std::uint64_t seed) : Attack(target, std::move(connector), seed) {
        define(connector_spec(
            peer_.url(),
            json_text({{"secrets", {{{"name", "client_id"}}, {{"name", "client_secret"}}}},
                       {"auth",
                        {{"kind", "oauth2"}, {"grant", "client_credentials"}, {"token_url", peer_.url("/token")}}}})));
        peer_.on("/items", [](const KeptRequest& request) {
            return Reply::json({{"sent", request.header("authorization").size()}});
        });
    }

  private:
    // Secrets that are entered anew make the server sign in again.
    Json ask(bool is_good) override {
        token_ = std::string(20 + answers_.below(1'000), 't');
        const Json tokens = {{"access_token", token_}, {"token_type", "bearer"}, {"expires_in", 3600}};
        peer_.on("/token", is_good ? answers_.good_in_utf8(tokens) : answers_.bad(tokens));
        const Json secrets = {{"values", {{"client_id", "id"}, {"client_secret", "the-secret"}}}};
        target_.server.send("PUT", "/admin/connectors/" + connector_ + "/secrets", kAdminToken, json_text(secrets));
        return call("connector_call", {{"path", "/items"}});
    }
    bool has_arrived(const Json& answer) const override {
        return member(member(answer, "json"), "sent") == token_.size() + std::string_view("Bearer ").size();
    }
    bool was_asked() const override { return !peer_.requests("/token").empty(); }

    std::string token_;
};

class RemoteServer : public Attack {
  public:
    RemoteServer(Target& target, std::string connector, std::uint64_t seed)
        : Attack(target, std::move(connector), seed) {
        define(connector_spec("", json_text({{"base_url", nullptr}, {"mcp_url", peer_.address()}})));
    }

  private:
    Json ask(bool is_good) override {
        name_ = fmt::format("list_{}", answers_.below(1'000'000));
        const bool breaks_first = answers_.below(4) == 0;
        peer_.tools = {{{"name", name_}}};
        peer_.on("/mcp", [=, this](const KeptRequest& request) {
            const bool lists = member(request.json(), "method") == "tools/list";
            if (!lists && (is_good || !breaks_first)) return peer_.answer(request);
            const Json result = {
                {"jsonrpc", "2.0"}, {"id", member(request.json(), "id")}, {"result", {{"tools", peer_.tools}}}};
            return is_good ? answers_.good_in_utf8(result) : answers_.bad(result);
        });
        return call("connector_mcp_tools");
    }
    bool has_arrived(const Json& answer) const override {
        return answer.is_object() && answer.at("count") == 1 && answer["tools"][0]["name"] == name_;
    }
    bool was_asked() const override { return !peer_.messages("tools/list").empty(); }

    std::string name_;
};

// One person calls a service that never answers, 700 times at once, and begins anew when they have given up.
void wait_in_crowds(Target& target) {
    Agent ana(target.server, "ana@example.com");
    const std::string body = R"({"id":1,"method":"tools/call","params":{"name":"connector_call","arguments":)"
                             R"({"connector":"silent","path":"/items"}}})";
    const auto request = fmt::format(
        "POST /mcp HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer {}\r\nX-Tavro-Person: ana@example.com\r\n"
        "Content-Length: {}\r\n\r\n{}",
        kServiceToken, body.size(), body);
    while (!target.over.raised()) {
        const Peer silent(Reply::silence());
        define_connector(ana, "silent", connector_spec(silent.url()));
        std::vector<RawSocket> callers;
        callers.reserve(kSilentCalls);
        for (std::size_t i = 0; i < kSilentCalls && !target.over.raised(); ++i)
            callers.emplace_back(target.server.port()).send(request);
        if (silent.wait_for_requests(1).empty()) target.report("no call reached the silent service");
        static_cast<void>(sleep_for(target.over.token(), seconds(30)));
    }
}

template <class Work>
Clock::duration time_of(const Work& work) {
    const auto begin = Clock::now();
    work();
    return Clock::now() - begin;
}

// Another person reads for that time, or until the first fault. A busy machine delays them as it does the answers of a
// server that nobody else asks. A read that still waits at the end counts too.
void read_quickly(Target& target, seconds duration) {
    Agent bo(target.server, "bo@example.com");
    Peer idle(Reply::status(200));
    net::HttpClient client(net::LocalAddresses::allowed);
    const auto end = Clock::now() + duration;
    auto last_quick = Clock::now();
    do {
        const auto usual = time_of([&] { client.send({.url = idle.url()}); });
        idle.forget_requests();
        std::string failure;
        const auto time = time_of([&] {
            failure = error_of([&] {
                const auto answer = bo.call("sql_query", {{"sql", "SELECT 1"}});
                if (!answer.is_object()) throw Error(json_text(answer));
            });
        });
        if (!failure.empty()) target.report("a read failed: " + failure);
        const auto now = Clock::now();
        if (time <= kQuickRead + 3 * usual) last_quick = now;
        if (now - last_quick > kLongestStall)
            target.report(
                fmt::format("no read was quick for {} s: the last one took {} ms, where an idle server takes {}",
                            (now - last_quick) / seconds(1), time / milliseconds(1), usual / milliseconds(1)));
    } while (sleep_for(target.over.token(), milliseconds(20)) && Clock::now() < end);
}

seconds duration_of(std::string_view word) {
    const auto units = std::string_view("smh");
    const auto unit = word.empty() ? units.npos : units.find(word.back());
    const auto number = parse_integer(word.substr(0, word.size() - (unit != units.npos)));
    if (!number || unit == units.npos) throw Error("how long? Such as 30s, 15m or 3h");
    constexpr int kSeconds[] = {1, 60, 3600};
    return seconds(*number * kSeconds[unit]);
}

// Gives the first fault; empty when there was none.
std::string attack(seconds duration, std::uint64_t seed) {
    Target target;
    std::vector<std::unique_ptr<Attack>> attacks;
    for (const auto* name : {"service_one", "service_two", "service_three"})
        attacks.push_back(std::make_unique<Service>(target, name, seed++));
    for (const auto* name : {"sign_in_one", "sign_in_two"})
        attacks.push_back(std::make_unique<SignIn>(target, name, seed++));
    for (const auto* name : {"remote_one", "remote_two"})
        attacks.push_back(std::make_unique<RemoteServer>(target, name, seed++));

    std::vector<std::jthread> threads;
    const auto start = [&](std::function<void()> work) {
        threads.emplace_back([&target, work = std::move(work)] {
            try {
                work();
            } catch (const std::exception& error) {
                if (!target.over.raised()) target.report(error.what());
            }
        });
    };
    start([&] { wait_in_crowds(target); });
    for (const auto& one : attacks) start([&one] { one->run(); });
    start([&] { read_quickly(target, duration); });
    threads.back().join();
    target.over.raise();
    target.server.signal(SIGTERM);
    const auto status = target.server.wait();
    threads.clear();

    fmt::print("{} good answers arrived between {} bad ones\n", target.good.load(), target.bad.load());
    if (status != 0) target.report(fmt::format("the server ended with status {}", status));
    if (auto fault = target.fault(); !fault.empty()) return fault + "\n" + target.server.output();
    return "";
}

int run(std::span<char*> arguments) try {
    const auto duration = duration_of(arguments.size() > 1 ? arguments[1] : "5s");
    std::uint64_t seed = arguments.size() > 1 ? std::random_device()() : 1;
    if (arguments.size() > 2) seed = std::strtoull(arguments[2], nullptr, 10);
    const auto fault = attack(duration, seed);
    if (!fault.empty()) fmt::print("seed {}: {}\n", seed, fault);
    return fault.empty() ? 0 : 1;
} catch (const std::exception& error) {
    fmt::print("{}\n", error.what());
    return 1;
}

}  // namespace
}  // namespace tavro::test

int main(int count, char** arguments) { return tavro::test::run({arguments, static_cast<std::size_t>(count)}); }
