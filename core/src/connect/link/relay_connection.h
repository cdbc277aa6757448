#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "link/relay_request.h"
#include "net/websocket.h"

namespace tavro {

// A message of the hub has up to 8 MB, and grows when it is written as a JSON text inside a frame.
inline constexpr std::size_t kLargestRelayFrame = 64 * 1024 * 1024;

// What the connections of one relay work with. It outlives their work.
struct RelayServices {
    RelayServices(net::HttpClient& http, std::stop_token server_stop) : http(http), stop(std::move(server_stop)) {}
    ~RelayServices();

    net::HttpClient& http;
    CancelFlag stop;
    // Not the server's pool, because these jobs wait for jobs of that one.
    BlockingPool pool;
    // Streams open one after the other, because the hub keeps the companion that came last.
    BlockingPool openings{1};
    net::WebSocketClient sockets{pool, stop.token()};
};

// The work that arrives over one connection to the vendor's relay. Each frame is a JSON object:
//
//   {type: "ping"}                                 answered by {type: "pong"}
//   {id, method, path, headers, workspace, body}   a request, answered by {id, status, headers, body}; while 8 MB of
//                                                  earlier ones wait, the status is 503
//   {t: "stream_open", sid, path: "/hub"}          begins a numbered stream to the local hub
//   {t: "stream_data", sid, data}                  one message of a stream, in either direction
//   {t: "stream_close", sid}                       its end, in either direction
class RelayConnection : public std::enable_shared_from_this<RelayConnection> {
  public:
    RelayConnection(RelayServices& services, LocalServer local) : services_(services), local_(std::move(local)) {}

    // Before the first frame.
    void begin(std::shared_ptr<net::WebSocket> socket) { socket_ = std::move(socket); }
    // Never waits, so that a slow request delays no other frame. Any other text is ignored.
    void receive(std::string_view text);
    // Closes the streams and drops the requests that wait. Those that run go on, and their answers are discarded.
    void end();

  private:
    struct Stream {
        std::uint64_t sid;
        std::shared_ptr<net::WebSocket> hub = {};  // null until the hub has accepted
        std::vector<std::string> early_texts = {};
        bool discarded = false;  // replaced, or the connection ended: it need not be opened any more
    };
    using StreamPointer = std::shared_ptr<Stream>;

    // These five are called under the mutex.
    void enqueue(Json request, std::size_t size);
    void begin_stream(std::uint64_t sid, std::string_view path);
    void pass_to_hub(std::uint64_t sid, std::string text);
    StreamPointer remove_stream(std::uint64_t sid);
    bool is_current(const StreamPointer& stream) const;

    void replay(const Json& frame);
    void open_stream(const StreamPointer& stream);
    void pass_to_relay(const StreamPointer& stream, std::string text);
    void finish_stream(const StreamPointer& stream);

    RelayServices& services_;
    const LocalServer local_;
    std::shared_ptr<net::WebSocket> socket_;
    CancelFlag ended_{services_.stop.token()};

    std::mutex mutex_;
    std::size_t waiting_size_ = 0;  // of the requests that have no thread yet
    std::map<std::uint64_t, StreamPointer> streams_;
};

}  // namespace tavro
