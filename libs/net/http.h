#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tavro::net {

struct Later;
struct Upgrade;

// In the order of the message; names compare without case.
class Headers {
  public:
    Headers() = default;
    Headers(std::initializer_list<std::pair<std::string, std::string>> entries) : entries_(entries) {}

    // The first value of that name.
    std::optional<std::string_view> find(std::string_view name) const;
    void add(std::string name, std::string value) { entries_.emplace_back(std::move(name), std::move(value)); }
    // Replaces every value of that name.
    void set(std::string_view name, std::string value);

    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

  private:
    std::vector<std::pair<std::string, std::string>> entries_;
};

struct Request {
    std::string method;
    std::string path;   // as sent, still percent-encoded, without the query
    std::string query;  // as sent, without "?"
    Headers headers;
    std::string body;
    // Raised when the peer closes the connection while the handler runs.
    std::stop_token abandoned;
};

struct Response {
    int status = 200;
    Headers headers;
    std::string body;
    // Set by `accept_websocket`: the connection goes on as a WebSocket.
    std::shared_ptr<const Upgrade> upgrade;
    // Takes the place of this whole response (`net/server.h`).
    std::shared_ptr<const Later> later;
};

inline bool is_success(const Response& answer) { return answer.status / 100 == 2; }

// The header's first value; absent also when it holds a byte that is neither visible ASCII nor a tab.
std::optional<std::string_view> visible_header(const Headers& headers, std::string_view name);

// Whether the text can be a method or the name of a header.
bool is_token(std::string_view text);

// "%40" becomes "@". Absent for a broken escape or text that is not UTF-8.
std::optional<std::string> percent_decode(std::string_view text);
// Everything but letters, digits and the characters in `kept` is escaped.
std::string percent_encode(std::string_view text, std::string_view kept = "-._~");

// Names and values of a form or a query, in their order.
using FormFields = std::vector<std::pair<std::string, std::string>>;

// As "application/x-www-form-urlencoded": a blank becomes "+", and all but letters, digits and "*-._" is escaped.
std::string form_encode(const FormFields& fields);
// Never fails: a broken escape stays as it is, invalid UTF-8 becomes U+FFFD, a field without "=" has the empty value.
FormFields form_decode(std::string_view text);
// The first value of that name.
std::optional<std::string> query_value(std::string_view query, std::string_view name);

}  // namespace tavro::net
