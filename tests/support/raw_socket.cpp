/*
 * Talks TCP byte by byte, as a caller or as a server, and builds WebSocket handshakes and frames
 * by hand for tests that need exact bytes. The sockets block, and failures show as false or as
 * short or empty strings.
 */
#include "support/raw_socket.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/tcp.h>
#include <openssl/sha.h>
#include <sys/socket.h>

#include "base/crypto.h"
#include "support/eventually.h"

namespace tavro::test {

namespace {

// The number 1000 in 2 bytes gives 03 E8. For 0 bytes the loop does not run and the text is empty,
// which frame_head uses to leave fields out.
std::string big_endian(std::uint64_t number, int bytes) {
    std::string text;
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8) text += static_cast<char>(number >> shift);
    return text;
}

}  // namespace

RawSocket::RawSocket(int port) : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    connected_ = ::connect(socket_.number(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    // Limits each wait in recv, so a silent peer gives an empty result instead of hanging the
    // test.
    const timeval patience{kPatience.count(), 0};
    ::setsockopt(socket_.number(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    // Small writes go out at once instead of being gathered.
    const int on = 1;
    ::setsockopt(socket_.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

bool RawSocket::send(std::string_view bytes) {
    // MSG_NOSIGNAL turns a write to a closed connection into false, where SIGPIPE would end the
    // process.
    return ::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(bytes.size());
}

// Closes only the sending half, so the answer can still be read.
void RawSocket::finish() { ::shutdown(socket_.number(), SHUT_WR); }

void RawSocket::reset_when_closed() {
    // With a linger time of zero, closing sends a reset instead of an orderly end.
    const linger at_once{.l_onoff = 1, .l_linger = 0};
    ::setsockopt(socket_.number(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
}

std::string RawSocket::receive(std::size_t count) {
    std::string text(count, '\0');
    // Waits for the full count, but gives less if the connection ends or the time runs out. An
    // empty text does not tell these cases apart.
    const auto got = ::recv(socket_.number(), text.data(), count, MSG_WAITALL);
    text.resize(got > 0 ? static_cast<std::size_t>(got) : 0);
    return text;
}

std::string RawSocket::receive_head() {
    std::string head;
    while (!head.ends_with("\r\n\r\n")) {
        // One byte at a time, so that whatever follows the head stays in the socket for the next
        // read.
        const auto byte = receive(1);
        if (byte.empty()) break;
        head += byte;
    }
    return head;
}

std::string RawSocket::receive_all() {
    std::string text;
    for (std::string part = receive(65536); !part.empty(); part = receive(65536)) text += part;
    return text;
}

RawServer::RawServer(std::function<void(const Descriptor& socket)> talk)
    : listener_(::socket(AF_INET, SOCK_STREAM, 0)) {
    // Port 0 lets the system choose a free one, which getsockname then reports.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ::bind(listener_.number(), reinterpret_cast<sockaddr*>(&address), size);
    ::listen(listener_.number(), 4);
    ::getsockname(listener_.number(), reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    // Connections are served one after another on this thread.
    thread_ = std::jthread([this, talk = std::move(talk)](const std::stop_token& ending) {
        while (!ending.stop_requested()) talk(Descriptor(::accept(listener_.number(), nullptr, nullptr)));
    });
}

RawServer::~RawServer() {
    thread_.request_stop();
    // The thread may be blocked in accept, so a last connection wakes it after the stop request.
    // talk can therefore get one connection that sends nothing and closes.
    const RawSocket wakes_the_thread(port_);
}

// Each of the header lines must bring its own line end, since the empty line that ends the head
// follows directly.
std::string handshake_request(std::string_view path, std::string_view header_lines) {
    return fmt::format(
        "GET {} HTTP/1.1\r\nHost: test\r\nConnection: keep-alive, Upgrade\r\nUpgrade: websocket\r\n"
        "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n{}\r\n",
        path, header_lines);
}

std::string handshake_answer(std::string_view key) {
    // The WebSocket standard fixes this suffix for every handshake.
    const auto salted = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    std::string digest(SHA_DIGEST_LENGTH, '\0');
    SHA1(reinterpret_cast<const unsigned char*>(salted.data()), salted.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
    return fmt::format(
        "HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: websocket\r\n"
        "Sec-WebSocket-Accept: {}\r\n\r\n",
        base64(digest));
}

std::string frame_head(From from, std::uint8_t first_byte, std::uint64_t length) {
    // Lengths up to 125 fit in the second byte. A length of 300 puts 126 there, followed by 01 2C,
    // and 70000 puts 127 there, followed by 8 bytes.
    const int length_bytes = length < 126 ? 0 : length <= 0xFFFF ? 2 : 8;
    const auto short_length = length_bytes == 0 ? length : length_bytes == 2 ? 126 : 127;
    const bool masked = from == From::caller;
    // A mask of zeros leaves the payload as it is.
    return big_endian(first_byte, 1) + big_endian(short_length | (masked ? 0x80 : 0), 1) +
           big_endian(length, length_bytes) + big_endian(0, masked ? 4 : 0);
}

std::string frame(From from, std::uint8_t first_byte, std::string_view payload) {
    return frame_head(from, first_byte, payload.size()).append(payload);
}

std::string close_frame(From from, int code) { return frame(from, kClose, big_endian(code, 2)); }

}  // namespace tavro::test
