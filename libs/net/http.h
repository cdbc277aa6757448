#pragma once

#include <cstddef>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tavro::net {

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
};

struct Response {
    int status = 200;
    Headers headers;
    std::string body;
};

// "%40" becomes "@"; with `plus_is_space`, "+" becomes a blank. Absent for a broken escape or text that is not UTF-8.
std::optional<std::string> percent_decode(std::string_view text, bool plus_is_space = false);
// Everything but letters, digits and "-._~" is escaped.
std::string percent_encode(std::string_view text);
// The first value of a key in a query string; absent when there is none or it does not decode.
std::optional<std::string> query_value(std::string_view query, std::string_view key);

}  // namespace tavro::net
