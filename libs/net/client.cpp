#include "net/client.h"

#include <curl/curl.h>
#include <fmt/format.h>

#include <csignal>
#include <mutex>
#include <vector>

#include "base/error.h"
#include "base/text.h"

namespace tavro::net {

namespace {

constexpr std::size_t kIdleHandles = 16;
constexpr std::size_t kHeadLimit = 256 * 1024;

struct FreeHandle {
    void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
};
using Handle = std::unique_ptr<CURL, FreeHandle>;

struct FreeList {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using HeaderList = std::unique_ptr<curl_slist, FreeList>;

struct FreeUrl {
    void operator()(CURLU* url) const { curl_url_cleanup(url); }
};

struct Arrival {
    explicit Arrival(std::size_t limit) : max_bytes(limit) {}

    void take_header(std::string_view line) {
        head_bytes += line.size();
        if (head_bytes > kHeadLimit) throw Error("the answer's headers are too long");
        // A new status line: what came before was an interim answer.
        if (line.starts_with("HTTP/")) response.headers = {};
        const auto colon = line.find(':');
        if (colon != line.npos)
            response.headers.add(std::string(line.substr(0, colon)), std::string(trim(line.substr(colon + 1))));
    }

    void take_body(std::string_view bytes) {
        if (bytes.size() > max_bytes - response.body.size())
            throw Error(fmt::format("the answer is longer than {} bytes", max_bytes));
        response.body += bytes;
    }

    Response response;
    const std::size_t max_bytes;
    std::size_t head_bytes = 0;
    std::exception_ptr refusal;
};

// libcurl is C: an exception waits in the arrival until it has returned.
template <void (Arrival::*take)(std::string_view)>
std::size_t callback(char* data, std::size_t, std::size_t size, void* target) {
    auto& arrival = *static_cast<Arrival*>(target);
    try {
        (arrival.*take)({data, size});
        return size;
    } catch (...) {
        arrival.refusal = std::current_exception();
        return size + 1;
    }
}

void add_line(HeaderList& list, const std::string& line) {
    curl_slist* grown = curl_slist_append(list.get(), line.c_str());
    if (!grown) throw std::bad_alloc();
    list.release();
    list.reset(grown);
}

bool is_token(std::string_view text) {
    return !text.empty() && text.find_first_not_of(
                                "!#$%&'*+-.^_`|~0123456789abcdefghijklmnopqrstuvwxyz"
                                "ABCDEFGHIJKLMNOPQRSTUVWXYZ") == text.npos;
}

HeaderList header_lines(const Headers& headers) {
    HeaderList list;
    for (const auto& [name, value] : headers) {
        if (!is_token(name) || value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos)
            throw Error(fmt::format("header '{}' is not valid", clean_utf8(name)));
        // The library's way to send a header without a value.
        add_line(list, trim(value).empty() ? name + ";" : name + ": " + value);
    }
    // What the library would add on its own. Waiting for "100 Continue" costs a second where a server ignores it.
    for (const std::string name : {"Expect", "Content-Type", "Accept"})
        if (!headers.find(name)) add_line(list, name + ":");
    return list;
}

bool is_loopback(const std::string& url) {
    const std::unique_ptr<CURLU, FreeUrl> parsed(curl_url());
    char* text = nullptr;
    if (!parsed || curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(), CURLU_GUESS_SCHEME) != CURLUE_OK ||
        curl_url_get(parsed.get(), CURLUPART_HOST, &text, 0) != CURLUE_OK)
        return false;
    const std::string host = ascii_lower(text);
    curl_free(text);
    return host == "localhost" || host.ends_with(".localhost") || host.starts_with("127.") || host == "[::1]";
}

void set_method(CURL* handle, const ClientRequest& request) {
    if (!is_token(request.method)) throw Error("the request's method is not valid");
    if (request.method == "HEAD") {
        curl_easy_setopt(handle, CURLOPT_NOBODY, 1L);
        return;
    }
    if (!request.body.empty() || request.method == "POST" || request.method == "PUT" || request.method == "PATCH") {
        curl_easy_setopt(handle, CURLOPT_POST, 1L);
        curl_easy_setopt(handle, CURLOPT_POSTFIELDS, request.body.data());
        curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    }
    curl_easy_setopt(handle, CURLOPT_CUSTOMREQUEST, request.method.c_str());
}

void start_library() {
    static std::once_flag once;
    std::call_once(once, [] {
        // TLS connections write through plain sockets, where a peer that hangs up would end the process.
        std::signal(SIGPIPE, SIG_IGN);
        if (curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK) throw Error("the HTTP client does not start");
    });
}

}  // namespace

// Each handle keeps its own open connections; the last one used is taken first, so they stay warm.
struct HttpClient::Impl {
    std::mutex mutex;
    std::vector<Handle> idle;

    Handle take() {
        {
            std::lock_guard lock(mutex);
            if (!idle.empty()) {
                Handle handle = std::move(idle.back());
                idle.pop_back();
                return handle;
            }
        }
        Handle handle(curl_easy_init());
        if (!handle) throw std::bad_alloc();
        return handle;
    }

    void give_back(Handle handle) {
        // The options point into the request that has ended.
        curl_easy_reset(handle.get());
        std::lock_guard lock(mutex);
        if (idle.size() < kIdleHandles) idle.push_back(std::move(handle));
    }
};

HttpClient::HttpClient() : impl_(std::make_unique<Impl>()) { start_library(); }

HttpClient::~HttpClient() = default;

Response HttpClient::send(const ClientRequest& request) {
    const HeaderList headers = header_lines(request.headers);
    Arrival arrival(request.max_bytes);
    char reason[CURL_ERROR_SIZE] = "";
    Handle handle = impl_->take();
    CURL* curl = handle.get();
    set_method(curl, request);
    curl_easy_setopt(curl, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
    // 0 would mean no limit.
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, static_cast<long>(std::max<std::int64_t>(request.timeout.count(), 1)));
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, reason);
    curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, callback<&Arrival::take_header>);
    curl_easy_setopt(curl, CURLOPT_HEADERDATA, &arrival);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, callback<&Arrival::take_body>);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &arrival);
    // An empty proxy overrides the environment's.
    if (is_loopback(request.url)) curl_easy_setopt(curl, CURLOPT_PROXY, "");

    const CURLcode code = curl_easy_perform(curl);
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    impl_->give_back(std::move(handle));
    if (arrival.refusal) std::rethrow_exception(arrival.refusal);
    if (code != CURLE_OK) throw Error(*reason ? reason : curl_easy_strerror(code));
    arrival.response.status = static_cast<int>(status);
    return std::move(arrival.response);
}

}  // namespace tavro::net
