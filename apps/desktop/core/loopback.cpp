/*
 * Speaks HTTP/1.0 with a server on this machine over plain sockets. Each exchange connects, sends
 * the whole request and collects the answer until the other side closes, and only then are the
 * status and the JSON body cut out of the text. Socket failures travel as Errors through all these
 * steps: `http_json` lets them reach its caller, while `health` turns them into an absent value.
 */
#include "core/loopback.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <cerrno>
#include <cstring>

#include "base/error.h"
#include "base/files.h"
#include "base/text.h"

namespace tavro::desktop::loopback {

namespace {

using std::chrono::milliseconds;

// The first two characters end the last header line, and the other two are the empty line that
// separates the head from the body.
constexpr std::string_view kEmptyLine = "\r\n\r\n";

// Reads `errno`, so it must come directly after the failed call, before another one can change the
// value.
[[noreturn]] void fail() { throw Error(std::strerror(errno)); }

sockaddr_in loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

Descriptor connect_to(std::uint16_t port, milliseconds timeout) {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM, 0));
    if (!socket) fail();
    // The limit for writing also bounds the connect.
    const timeval limit{.tv_sec = timeout.count() / 1000, .tv_usec = static_cast<int>(timeout.count() % 1000 * 1000)};
    // Set before the connect, so that this step is bounded too. 1500 ms become 1 s and 500000 µs,
    // and a limit of zero would mean waiting without end.
    for (const int direction : {SO_RCVTIMEO, SO_SNDTIMEO})
        if (::setsockopt(socket.number(), SOL_SOCKET, direction, &limit, sizeof limit) != 0) fail();
    const auto address = loopback(port);
    while (::connect(socket.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        if (errno != EINTR) fail();
    return socket;
}

// One `send` may take only part of the bytes, so the rest is offered again until none is left.
// MSG_NOSIGNAL turns a connection closed by the server into an error here; without it the signal
// could end the application.
void send_all(const Descriptor& socket, std::string_view bytes) {
    while (!bytes.empty()) {
        const auto sent = ::send(socket.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR) fail();
        if (sent > 0) bytes.remove_prefix(static_cast<std::size_t>(sent));
    }
}

std::string read_to_end(const Descriptor& socket, milliseconds timeout) {
    std::string text;
    char buffer[16384];
    // Zero means that the server has closed the connection, which is the only regular end. The
    // time limit starts anew with each `recv`, so an answer that keeps trickling in may take
    // longer in total.
    while (const auto size = ::recv(socket.number(), buffer, sizeof buffer, 0)) {
        if (size > 0) {
            text.append(buffer, static_cast<std::size_t>(size));
        } else if (errno == EAGAIN || errno == ETIMEDOUT) {
            throw Error(
                fmt::format("The engine did not answer within {} s: it is busy (a large workspace, or a "
                            "connector running). Try again in a moment; your data is not affected.",
                            timeout.count() / 1000));
        } else if (errno != EINTR) {
            fail();
        }
    }
    if (!valid_utf8(text)) throw Error(std::strerror(EILSEQ));
    return text;
}

std::string exchange(std::uint16_t port, std::string_view request, milliseconds timeout) {
    const auto socket = connect_to(port, timeout);
    send_all(socket, request);
    return read_to_end(socket, timeout);
}

// From "HTTP/1.0 200 OK" this gives "200"; an answer with fewer than two words gives the empty
// text.
std::string status_word(std::string_view answer) {
    const auto words = split(fold_space(answer.substr(0, answer.find(kEmptyLine))), ' ');
    return words.size() > 1 ? words[1] : "";
}

std::optional<Json> json_body(std::string_view answer) {
    const auto head_end = answer.find(kEmptyLine);
    if (head_end == std::string_view::npos) return std::nullopt;
    const auto rest = answer.substr(head_end + kEmptyLine.size());
    // The body ends at a second empty line, if there is one, and what follows that is ignored.
    return parse_json(trim(rest.substr(0, rest.find(kEmptyLine))));
}

}  // namespace

JsonAnswer http_json(const JsonRequest& request) {
    const auto body = request.body ? json_text(*request.body) : "";
    // `Connection: close` asks for the close that `read_to_end` waits for. The content length
    // counts bytes, not characters, and is 0 without a body.
    const auto message = fmt::format(
        "{} {} HTTP/1.0\r\nHost: 127.0.0.1\r\nAuthorization: Bearer {}\r\nContent-Type: application/json\r\n"
        "Content-Length: {}\r\nConnection: close\r\n\r\n{}",
        request.method, request.path, request.token, body.size(), body);
    const auto answer = exchange(request.port, message, request.timeout);
    const auto status = parse_integer(status_word(answer));
    // A status that is no number, or does not fit 16 bits such as 70000, is refused here, so the
    // cast below loses nothing.
    if (!status || !std::in_range<std::uint16_t>(*status)) throw Error("unreadable server response");
    return {static_cast<std::uint16_t>(*status), json_body(answer).value_or(Json())};
}

std::optional<Json> health(std::uint16_t port, milliseconds timeout) {
    try {
        const auto answer =
            exchange(port, "GET /health HTTP/1.0\r\nHost: 127.0.0.1\r\nConnection: close\r\n\r\n", timeout);
        if (!answer.starts_with("HTTP/1.") || status_word(answer) != "200") return std::nullopt;
        return json_body(answer);
    } catch (const Error&) {
        return std::nullopt;
    }
}

}  // namespace tavro::desktop::loopback
