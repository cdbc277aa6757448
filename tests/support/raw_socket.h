#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <thread>

#include "base/files.h"

// For tests that must say every byte that goes over a connection.
namespace tavro::test {

// A caller on loopback that sends exactly the bytes it is told to. A read gives up after kPatience.
class RawSocket {
  public:
    explicit RawSocket(int port);

    bool connected() const { return connected_; }
    // False when the other side is gone.
    bool send(std::string_view bytes);
    // No more will be sent; answers can still be read.
    void finish();
    // The connection will end as that of a program that was killed with an answer unread.
    void reset_when_closed();

    // Fewer bytes when the connection ends before.
    std::string receive(std::size_t count);
    // Up to and with the empty line.
    std::string receive_head();
    // Up to the connection's end.
    std::string receive_all();

  private:
    Descriptor socket_;
    bool connected_ = false;
};

// The other side: hands each connection to `talk`, one after the other.
class RawServer {
  public:
    explicit RawServer(std::function<void(const Descriptor& socket)> talk);
    ~RawServer();

    int port() const { return port_; }

  private:
    const Descriptor listener_;
    int port_ = 0;
    std::jthread thread_;
};

// A request for a WebSocket, with further header lines that each end in CR LF.
std::string handshake_request(std::string_view path, std::string_view header_lines = "");
// The answer that accepts a request with this key.
std::string handshake_answer(std::string_view key);

// A WebSocket frame. Its first byte is the "final" bit with the kind, as in these constants. A caller must mask its
// frames, a server must not.
enum class From { caller, server };
inline constexpr std::uint8_t kText = 0x81, kBinary = 0x82, kClose = 0x88, kPing = 0x89, kPong = 0x8A;
std::string frame(From from, std::uint8_t first_byte, std::string_view payload);
// The part of a frame before a payload of that length.
std::string frame_head(From from, std::uint8_t first_byte, std::uint64_t length);
std::string close_frame(From from, int code);

}  // namespace tavro::test
