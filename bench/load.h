#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

// Plain HTTP connections that send the same request again and again: lean enough to measure the server, not the client.
namespace tavro::bench {

struct Timing {
    std::vector<double> milliseconds;  // of each call, sorted
    double seconds = 0;                // of the whole run

    double per_second() const { return static_cast<double>(milliseconds.size()) / seconds; }
    double percentile(double p) const;
};

// Calls the body again and again for that long, or so many times.
Timing repeat(std::chrono::milliseconds duration, const std::function<void()>& body);
Timing repeat(int times, const std::function<void()>& body);

// Calls the body every few milliseconds, for as long as the work takes beside it.
Timing repeat_beside(const std::function<void()>& work, const std::function<void()>& body);

// For a measure that times only a part of what it does.
Timing collect(int times, const std::function<std::chrono::steady_clock::duration()>& measure);

// Sends the request over so many connections at once, each answer awaited before the next request. Fails on any answer
// that is not 200, and on a tool's refusal.
Timing load(int port, const std::string& request, int connections, std::chrono::milliseconds duration);

std::string http_request(const std::string& method, const std::string& path, const std::string& token,
                         const std::string& body = {});

}  // namespace tavro::bench
