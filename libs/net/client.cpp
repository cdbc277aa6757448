#include "net/client.h"

#include <curl/curl.h>
#include <fmt/format.h>
#include <openssl/x509_vfy.h>
#include <sys/socket.h>

#include <algorithm>
#include <csignal>
#include <list>
#include <mutex>

#include "base/cancel.h"
#include "base/env.h"
#include "base/text.h"
#include "net/internal/outbound.h"
#include "net/proxy.h"
#include "net/public_address.h"
#include "net/url.h"

namespace tavro::net {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr std::size_t kIdleChannels = 64;
constexpr std::size_t kHeadLimit = 256 * 1024;
// How long a connection may have been idle, in seconds, before a request that is sent only once avoids it. The peer may
// be about to close it, and such a request would then be lost. Servers wait longer than this for the next request.
constexpr long kSurelyOpen = 1;
// How long an answer may go on of which the caller has enough.
constexpr milliseconds kLastMoment{100};
// How libcurl refuses a header line of more than 100 KB since its version 8.6. Before, it says "out of memory".
constexpr int kCurlTooLarge = 100;

// The file of certificates by which other servers are judged; empty for the system's.
std::string certificate_roots() { return env_or("SSL_CERT_FILE", ""); }

template <auto release>
struct Release {
    void operator()(auto* owned) const { release(owned); }
};
using HeaderList = std::unique_ptr<curl_slist, Release<curl_slist_free_all>>;

template <typename Handle>
Handle made(Handle handle) {
    if (!handle) throw ClientError(Failure::Unreachable, "the system has no room for another connection");
    return handle;
}

// Carries one request at a time, and keeps its connection open between requests.
struct Channel {
    explicit Channel(std::string pool_key) : key(std::move(pool_key)) {
        curl_multi_setopt(multi.get(), CURLMOPT_MAXCONNECTS, 1L);
    }

    const std::string key;
    // Whether the public-address rule has passed a host that is reached through a proxy.
    bool host_passed = false;
    const std::unique_ptr<CURLM, Release<curl_multi_cleanup>> multi{made(curl_multi_init())};
};

// How the peer is reached.
struct Route {
    Url url;
    std::string proxy;  // empty for none
    bool public_only;

    // A connection that was opened without the public-address rule must never serve a request under it.
    std::string pool_key() const { return (public_only ? "public " : "any ") + url.origin(); }
};

// The request's address, once all of the request is known to be fit for sending.
Url checked_url(const ClientRequest& request) {
    const auto refuse = [](const std::string& reason) { throw ClientError(Failure::BadRequest, reason); };
    auto url = Url::parse(request.url);
    if (!url || (url->scheme() != "http" && url->scheme() != "https")) refuse("not a valid http or https address");
    if (url->user_info()) refuse("the address holds a user name or password");
    if (!is_token(request.method)) refuse("the request's method is not valid");
    check_sendable(request.headers);
    return std::move(*url);
}

Route route_of(const ClientRequest& request, LocalAddresses local) {
    auto url = checked_url(request);
    auto proxy = proxy_for(url);
    return {std::move(url), std::move(proxy), request.public_only && local == LocalAddresses::refused};
}

HeaderList header_lines(const Headers& headers) {
    HeaderList list;
    const auto add = [&](const std::string& line) {
        curl_slist* grown = curl_slist_append(list.get(), line.c_str());
        if (!grown) throw std::bad_alloc();
        if (!list) list.reset(grown);
    };
    // "Name;" is libcurl's way to send a header without a value.
    for (const auto& [name, value] : headers) add(trim(value).empty() ? name + ";" : name + ": " + value);
    // "Name:" holds back what libcurl would add. Waiting for "100 Continue" costs a second where a server ignores it.
    for (const std::string name : {"Expect", "Content-Type", "Accept", "Accept-Encoding"})
        if (!headers.find(name)) add(name + ":");
    return list;
}

// The status line, and any other that is no header, is left out.
Headers headers_of(const std::vector<std::string>& lines) {
    Headers headers;
    for (const std::string_view line : lines)
        if (const auto colon = line.find(':'); colon != line.npos && is_token(line.substr(0, colon)))
            headers.add(std::string(line.substr(0, colon)), std::string(trim(line.substr(colon + 1))));
    return headers;
}

// For libcurl 0 means "no limit", and its clock has 31 bits in places.
int curl_milliseconds(Clock::duration duration) {
    return static_cast<int>(std::clamp<std::int64_t>(std::chrono::ceil<milliseconds>(duration).count(), 1, 1 << 30));
}

// One request and its answer.
class Exchange {
  public:
    Exchange(const ClientRequest& request, const Route& route)
        : request_(request), route_(route), headers_(header_lines(request.headers)) {}

    // What must hold before a connection is touched.
    void check_start() const {
        check_limits();
        if (request_.silence_timeout <= milliseconds(0)) throw timed_out();
    }

    // Leaves the channel ready for another request.
    ClientResponse run(Channel& channel) try {
        if (route_.public_only && !route_.proxy.empty() && !channel.host_passed)
            check_public_host(route_.url, LocalAddresses::refused, request_.cancel, next_deadline());
        channel.host_passed = true;
        set_request_options();
        set_connection_options();
        set_callbacks();
        const auto code = transfer(channel.multi.get());
        if (thrown_) std::rethrow_exception(thrown_);
        response_.cut |= has_enough_;
        // libcurl takes a connection that closes in the middle of the head for a whole answer.
        if (!response_.cut && (code != CURLE_OK || !head_complete_)) throw failure_of(code);
        return std::move(response_);
    } catch (ClientError& error) {
        if (connected_) error.set_connected();
        throw;
    }

  private:
    void set(CURLoption option, auto value) {
        if (const auto code = curl_easy_setopt(easy_.get(), option, value); code != CURLE_OK)
            throw ClientError(Failure::BadRequest, curl_easy_strerror(code));
    }

    void set_request_options() {
        set(CURLOPT_URL, (route_.url.origin() + route_.url.target()).c_str());
        set(CURLOPT_PATH_AS_IS, 1L);
        set(CURLOPT_HTTPHEADER, headers_.get());
        // Switches decompression on, for a peer that compresses unasked or because the caller's headers ask for it.
        set(CURLOPT_ACCEPT_ENCODING, "");
        const auto& method = request_.method;
        if (method == "HEAD") return set(CURLOPT_NOBODY, 1L);
        if (!request_.body.empty() || method == "POST" || method == "PUT" || method == "PATCH") {
            set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body.size()));
            set(CURLOPT_POSTFIELDS, request_.body.data());
        }
        set(CURLOPT_CUSTOMREQUEST, method.c_str());
    }

    void set_connection_options() {
        set(CURLOPT_NOSIGNAL, 1L);
        if (!may_repeat()) set(CURLOPT_MAXAGE_CONN, kSurelyOpen);
        // libcurl shares this time among the addresses of a host, so that a dead first one does not use it up.
        set(CURLOPT_CONNECTTIMEOUT_MS, long{curl_milliseconds(next_deadline() - Clock::now())});
        // Without this, a request that ends during its look-up waits for the resolver.
        set(CURLOPT_QUICK_EXIT, 1L);
        set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
        set_proxy();
        // Over HTTP/2, libcurl 7.88 at times waits out the time-out when the answer to a POST comes before the server
        // has read the request. A channel carries one request at a time, so that version would gain nothing.
        set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
        // OpenSSL follows its variable by itself, as in the WebSocket client, and libcurl does not.
        if (const auto roots = certificate_roots(); !roots.empty()) set(CURLOPT_CAINFO, roots.c_str());
    }

    void set_proxy() {
        // Else libcurl reads the variables itself.
        set(CURLOPT_NOPROXY, "");
        if (route_.proxy.empty()) return set(CURLOPT_PROXY, "");
        const auto proxy = read_proxy(route_.proxy);
        if (!proxy)
            throw ClientError(Failure::Unreachable, "the proxy that this server is to use has no valid address");
        set(CURLOPT_PROXY, proxy->address.c_str());
        if (!proxy->credentials.empty()) set(CURLOPT_PROXYUSERPWD, proxy->credentials.c_str());
    }

    void set_callbacks() {
        set(CURLOPT_ERRORBUFFER, curl_reason_);
        set(CURLOPT_OPENSOCKETFUNCTION, open_socket);
        set(CURLOPT_PREREQFUNCTION, connected);
        set(CURLOPT_HEADERFUNCTION, received<&Exchange::take_head_line>);
        set(CURLOPT_WRITEFUNCTION, received<&Exchange::take_body>);
        for (const auto option : {CURLOPT_OPENSOCKETDATA, CURLOPT_PREREQDATA, CURLOPT_HEADERDATA, CURLOPT_WRITEDATA})
            set(option, this);
    }

    CURLcode transfer(CURLM* multi) {
        const auto check = [&](CURLMcode code) {
            if (code != CURLM_OK) throw failure(Failure::Unreachable, curl_multi_strerror(code));
        };
        const auto detach = [&](CURL* easy) { curl_multi_remove_handle(multi, easy); };
        const std::unique_ptr<CURL, decltype(detach)> attached(easy_.get(), detach);
        const std::stop_callback wake(request_.cancel, [multi] { curl_multi_wakeup(multi); });
        check(curl_multi_add_handle(multi, easy_.get()));
        for (int count = 0;;) {
            check(curl_multi_perform(multi, &count));
            if (const auto* done = curl_multi_info_read(multi, &count)) return done->data.result;
            if (last_moment_over()) return CURLE_OK;
            note_traffic();
            check_limits();
            check(curl_multi_poll(multi, nullptr, 0, curl_milliseconds(next_deadline() - Clock::now()), nullptr));
        }
    }

    bool may_repeat() const { return request_.repeats_safely || request_.method == "GET" || request_.method == "HEAD"; }

    Deadline next_deadline() const { return std::min(whole_deadline_, step_deadline_); }

    void restart_silence() {
        if (!has_enough_) step_deadline_ = deadline_after(request_.silence_timeout);
    }

    void end_soon() {
        has_enough_ = true;
        step_deadline_ = deadline_after(kLastMoment);
    }

    bool last_moment_over() const { return has_enough_ && Clock::now() >= next_deadline(); }

    // Bytes that go out, and compressed ones that give no output yet, reach no callback but end a silence too.
    void note_traffic() {
        curl_off_t sent = 0, received = 0;
        curl_easy_getinfo(easy_.get(), CURLINFO_SIZE_UPLOAD_T, &sent);
        curl_easy_getinfo(easy_.get(), CURLINFO_SIZE_DOWNLOAD_T, &received);
        if (std::exchange(traffic_, sent + received) != sent + received) restart_silence();
    }

    void check_limits() const {
        if (request_.cancel.stop_requested()) throw failure(Failure::Cancelled, "the request was cancelled");
        if (!has_enough_ && Clock::now() >= next_deadline()) throw timed_out();
    }

    ClientError failure(Failure kind, const std::string& reason) const {
        if (!head_complete_) return {kind, reason};
        return {kind, reason, Response{.status = response_.status, .headers = response_.headers}};
    }

    ClientError timed_out() const {
        if (whole_deadline_ <= step_deadline_) return failure(Failure::TimedOut, "the request timed out");
        return failure(Failure::TimedOut, connected_ ? "the peer was silent until the request timed out"
                                                     : "the connection attempt timed out");
    }

    ClientError failure_of(CURLcode code) const {
        if (address_refused_) return private_address_refusal(route_.url.host());
        if (unanswered_) return {Failure::Unreachable, "the peer closed the connection without an answer"};
        if (code == CURLE_OPERATION_TIMEDOUT) return timed_out();
        if (code == CURLE_OK) return failure(Failure::CutOff, "the answer ended in the middle of its head");
        if (connected_ && !head_complete_ && (code == CURLE_OUT_OF_MEMORY || code == kCurlTooLarge))
            return head_too_large();
        // libcurl's code for a head that begins with the continuation of a line.
        if (code == CURLE_BAD_FUNCTION_ARGUMENT && head_bytes_ > 0)
            return failure(Failure::CutOff, "the answer's head is no valid HTTP");
        if (code == CURLE_COULDNT_RESOLVE_HOST)
            return failure(Failure::UnknownHost, fmt::format("host '{}' does not resolve", route_.url.host()));
        const auto reason = clean_utf8(*curl_reason_ ? curl_reason_ : curl_easy_strerror(code));
        if (code == CURLE_URL_MALFORMAT) return failure(Failure::BadRequest, reason);
        if (code == CURLE_PEER_FAILED_VERIFICATION || code == CURLE_SSL_CACERT_BADFILE ||
            code == CURLE_SSL_CONNECT_ERROR)
            return failure(Failure::Insecure, reason);
        // The second code is libcurl's for a first line that is not HTTP.
        const bool began = head_bytes_ > 0 || code == CURLE_WEIRD_SERVER_REPLY || code == CURLE_UNSUPPORTED_PROTOCOL;
        return failure(began ? Failure::CutOff : Failure::Unreachable, reason);
    }

    static curl_socket_t open_socket(void* exchange, curlsocktype, curl_sockaddr* peer) {
        auto& self = *static_cast<Exchange*>(exchange);
        const bool judged = self.route_.public_only && self.route_.proxy.empty();
        // After one private address the host's other addresses are refused too.
        if (judged && !is_public_address(peer->addr)) self.address_refused_ = true;
        if (self.address_refused_) return CURL_SOCKET_BAD;
        return ::socket(peer->family, peer->socktype, peer->protocol);
    }

    static int connected(void* exchange, char*, char*, int, int) {
        auto& self = *static_cast<Exchange*>(exchange);
        // libcurl gets here a second time when a kept connection closed without an answer: it would send any request
        // again, and knows no option against that.
        self.unanswered_ = std::exchange(self.connected_, true) && !self.may_repeat();
        self.restart_silence();
        return self.address_refused_ || self.unanswered_ ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
    }

    // `take` says whether to read on. libcurl is C, so an exception waits in the exchange until it has returned.
    template <bool (Exchange::*take)(std::string_view)>
    static std::size_t received(char* data, std::size_t, std::size_t size, void* exchange) {
        auto& self = *static_cast<Exchange*>(exchange);
        if (self.response_.cut || self.thrown_ || self.last_moment_over()) return CURL_WRITEFUNC_ERROR;
        if (self.has_enough_) return size;
        try {
            self.response_.cut = !(self.*take)({data, size});
            if (self.response_.cut) return CURL_WRITEFUNC_ERROR;
            self.restart_silence();
            // A fast peer or a compressed bomb keeps libcurl from returning to the loop in transfer().
            self.check_limits();
            return size;
        } catch (...) {
            self.thrown_ = std::current_exception();
            return CURL_WRITEFUNC_ERROR;
        }
    }

    ClientError head_too_large() const { return failure(Failure::TooLarge, "the answer's headers are too long"); }

    bool take_head_line(std::string_view line) {
        head_bytes_ += line.size();
        if (head_bytes_ > kHeadLimit) throw head_too_large();
        // Lines after the head are trailers, which nobody reads.
        if (head_complete_) return true;
        if (line == "\r\n" || line == "\n") return end_head();
        const bool continues = !head_lines_.empty() && (line.starts_with(' ') || line.starts_with('\t'));
        (continues ? head_lines_.back().append(" ") : head_lines_.emplace_back()).append(trim(line));
        return true;
    }

    bool end_head() {
        const auto lines = std::exchange(head_lines_, {});
        long status = 0;
        curl_easy_getinfo(easy_.get(), CURLINFO_RESPONSE_CODE, &status);
        // After an interim answer the real one follows.
        if (status < 200) return true;
        response_.status = static_cast<int>(status);
        response_.headers = headers_of(lines);
        head_complete_ = true;
        if (request_.on_head && !request_.on_head(response_)) end_soon();
        return true;
    }

    bool take_body(std::string_view piece) {
        if (!head_complete_) throw failure(Failure::CutOff, "the answer has no valid head");
        if (request_.on_body) {
            if (!request_.on_body(piece)) end_soon();
            return true;
        }
        const auto room = request_.max_bytes - response_.body.size();
        if (piece.size() > room && request_.over_cap == OverCap::Refuse)
            throw failure(Failure::TooLarge, fmt::format("the answer is longer than {} bytes", request_.max_bytes));
        response_.body += piece.substr(0, room);
        return piece.size() <= room;
    }

    const ClientRequest& request_;
    const Route& route_;
    const HeaderList headers_;
    // libcurl 7.88 keeps a pointer into an answer's headers beyond the answer, also through curl_easy_reset(), and
    // writes through it when the next answer begins with a folded header line. So each request has a handle of its own.
    const std::unique_ptr<CURL, Release<curl_easy_cleanup>> easy_{made(curl_easy_init())};

    const Deadline whole_deadline_ = deadline_after(request_.timeout);
    // The end of the connect time-out, once connected of the present silence, and at last of the last moment.
    Deadline step_deadline_ = deadline_after(request_.connect_timeout);
    curl_off_t traffic_ = 0;
    bool address_refused_ = false;
    bool connected_ = false;
    bool unanswered_ = false;
    bool has_enough_ = false;  // `on_head` or `on_body` has ended the request

    ClientResponse response_;
    std::vector<std::string> head_lines_;
    std::size_t head_bytes_ = 0;
    bool head_complete_ = false;
    std::exception_ptr thrown_;
    char curl_reason_[CURL_ERROR_SIZE] = "";
};

void start_library() {
    static std::once_flag once;
    std::call_once(once, [] {
        // TLS connections write through plain sockets, where a peer that hangs up would end the process.
        std::signal(SIGPIPE, SIG_IGN);
        if (curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK) throw Error("the HTTP client does not start");
    });
}

}  // namespace

// The idle channels, the last one used first.
class HttpClient::Pool {
  public:
    std::unique_ptr<Channel> take(const std::string& key) {
        std::unique_lock lock(mutex_);
        const auto found = std::ranges::find(idle_, key, &Channel::key);
        if (found == idle_.end()) {
            lock.unlock();
            return std::make_unique<Channel>(key);
        }
        auto channel = std::move(*found);
        idle_.erase(found);
        return channel;
    }

    void give_back(std::unique_ptr<Channel> channel) {
        // Declared before the lock, so that its connection closes outside it.
        std::unique_ptr<Channel> oldest;
        std::lock_guard lock(mutex_);
        idle_.push_front(std::move(channel));
        if (idle_.size() <= kIdleChannels) return;
        oldest = std::move(idle_.back());
        idle_.pop_back();
    }

  private:
    std::mutex mutex_;
    std::list<std::unique_ptr<Channel>> idle_;
};

bool has_certificate_roots() {
    const auto file = certificate_roots();
    const std::unique_ptr<X509_STORE, Release<X509_STORE_free>> store(X509_STORE_new());
    return file.empty() || X509_STORE_load_file(store.get(), file.c_str()) == 1;
}

HttpClient::HttpClient(LocalAddresses local) : local_(local), pool_(std::make_unique<Pool>()) { start_library(); }

HttpClient::~HttpClient() = default;

ClientResponse HttpClient::send(const ClientRequest& request) {
    const auto route = route_of(request, local_);
    Exchange exchange(request, route);
    exchange.check_start();
    // A request that fails takes its channel with it.
    auto channel = pool_->take(route.pool_key());
    auto response = exchange.run(*channel);
    pool_->give_back(std::move(channel));
    return response;
}

}  // namespace tavro::net
