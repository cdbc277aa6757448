/*
 * Turns received bytes into a Request, and a Response into the text of its head. Bytes go through
 * a Beast parser whose callbacks fill the request and whose errors become a Fault, after which
 * nothing more is taken. The caller feeds the head first, then must call limit_body before it
 * feeds the body, because the budget for body bytes starts at zero. Once the answer is known,
 * framing_of decides whether the connection can go on, and head_text writes that decision out.
 */
#include "net/internal/messages.h"

#include <fmt/format.h>

#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/status.hpp>

#include "base/error.h"
#include "base/text.h"

namespace tavro::net {

namespace {

namespace http = boost::beast::http;
using ErrorCode = boost::system::error_code;
using Text = boost::beast::string_view;

// A kept header takes far more memory than its five bytes on the wire.
constexpr std::size_t kMostHeaders = 128;
// The size line and the trailers of a chunked body are parsed as a whole.
constexpr std::size_t kChunkLineLimit = 16 * 1024;

// "http://host/path" is a valid target too: peers that take this server for a proxy send it.
std::string_view without_origin(std::string_view target) {
    if (!target.starts_with("http://") && !target.starts_with("https://")) return target;
    const auto path = target.find('/', target.find("://") + 3);
    return path == target.npos ? "/" : target.substr(path);
}

bool has_body(int status) { return status != 204 && status != 304; }

// The headers that say how the message is framed belong to the server.
bool frames_message(std::string_view name) {
    return ascii_iequals(name, "content-length") || ascii_iequals(name, "connection") ||
           ascii_iequals(name, "transfer-encoding");
}

}  // namespace

class RequestParser::Impl : public http::basic_parser<true> {
  public:
    explicit Impl(std::size_t head_limit) : head_limit_(head_limit) {
        // Beast's own body limit is switched off, so that body_bytes_left alone decides how much
        // is taken.
        header_limit(static_cast<std::uint32_t>(head_limit));
        body_limit(boost::none);
    }

    std::size_t take_head(std::string_view bytes) {
        const auto used = parse(bytes);
        // While the head is unfinished, the unused bytes belong to it as well. With a limit of
        // 1000, 100 bytes used before and 950 now pending make 1050, a fault. Once it is finished
        // only the used bytes count, since the rest is body.
        const auto seen = head_bytes + (is_header_done() ? used : bytes.size());
        head_bytes += used;
        if (!fault && seen > head_limit_) fault = Fault::head_too_large;
        return used;
    }

    std::size_t take_body(std::string_view bytes) {
        // Without this Beast returns after each part of the message. It is set only here, because
        // take_head relies on that stop at the end of the head.
        eager(true);
        const auto used = parse(bytes);
        // Content is used up as it arrives, so a long unused rest can only be a size line or
        // trailers that do not end. The caller would have to keep buffering them.
        if (!fault && !is_done() && bytes.size() - used > kChunkLineLimit) fault = Fault::malformed;
        return used;
    }

    Request request;
    std::optional<Fault> fault;
    std::size_t head_bytes = 0;
    // Counts down over the whole body, also when the caller empties request.body in between.
    std::size_t body_bytes_left = 0;
    bool is_http_1_0 = false;

  private:
    std::size_t parse(std::string_view bytes) {
        ErrorCode error;
        const auto used = put(boost::asio::const_buffer(bytes.data(), bytes.size()), error);
        // The callbacks' errors arrive here too, so a head with too many headers counts as too
        // large. need_more is no fault: the unused bytes are given again later.
        if (error == http::error::header_limit) {
            fault = Fault::head_too_large;
        } else if (error == http::error::body_limit) {
            fault = Fault::body_too_large;
        } else if (error && error != http::error::need_more) {
            fault = Fault::malformed;
        }
        return used;
    }

    void on_request_impl(http::verb, Text method, Text written_target, int version, ErrorCode&) override {
        request.method = method;
        const auto target = without_origin(written_target);
        // Both positions are capped at the size, as substr throws beyond it. "/a?b=1" splits at 2
        // into "/a" and "b=1"; "/a" leaves the query empty.
        const auto question = std::min(target.find('?'), target.size());
        request.path = target.substr(0, question);
        request.query = target.substr(std::min(question + 1, target.size()));
        is_http_1_0 = version < 11;
    }

    void on_field_impl(http::field, Text name, Text value, ErrorCode& error) override {
        // The trailers of a chunked body come after the decisions that were made on the head.
        if (is_header_done()) return;
        if (++headers_ > kMostHeaders) error = http::error::header_limit;
        request.headers.add(name, value);
    }

    void on_header_impl(ErrorCode& error) override {
        // With some other coding nobody can tell where this message ends.
        if (request.headers.find("transfer-encoding") && !chunked()) error = http::error::bad_transfer_encoding;
    }

    std::size_t on_body_impl(Text piece, ErrorCode& error) override {
        // A piece that exceeds the budget is refused whole: with 100 bytes left, 60 are appended,
        // and 50 more then fail.
        if (piece.size() > body_bytes_left) {
            error = http::error::body_limit;
            return 0;
        }
        body_bytes_left -= piece.size();
        // The body grows with what has arrived, never by what is announced. Its last step up is exact.
        auto& body = request.body;
        const auto needed = body.size() + piece.size();
        const auto announced = content_length().value_or(0);
        // With 1000 announced, reaching 600 reserves exactly 1000, while at 300 the string still
        // grows by its own rule. A chunked body announces 0 and never gets here.
        if (needed > body.capacity() && needed <= announced && announced < 2 * needed) body.reserve(announced);
        body.append(piece);
        return piece.size();
    }

    std::size_t on_chunk_body_impl(std::uint64_t, Text piece, ErrorCode& error) override {
        // Chunks share the budget of a plain body. Their total is not known beforehand, so an
        // excess shows only when it arrives.
        return on_body_impl(piece, error);
    }

    // Beast declares these as pure virtual, so they must exist even though nothing is done in
    // them.
    void on_response_impl(int, Text, int, ErrorCode&) override {}
    void on_body_init_impl(const boost::optional<std::uint64_t>&, ErrorCode&) override {}
    void on_chunk_header_impl(std::uint64_t, Text, ErrorCode&) override {}
    void on_finish_impl(ErrorCode&) override {}

    const std::size_t head_limit_;
    std::size_t headers_ = 0;
};

RequestParser::RequestParser(std::size_t head_limit) : impl_(std::make_unique<Impl>(head_limit)) {}

RequestParser::~RequestParser() = default;

std::size_t RequestParser::take(std::string_view bytes) {
    // Bytes behind a finished request stay with the caller, for the next one. A result of 0 can
    // therefore also mean the end or a fault, which a loop has to check.
    if (bytes.empty() || done() || fault()) return 0;
    return has_head() ? impl_->take_body(bytes) : impl_->take_head(bytes);
}

std::optional<RequestParser::Fault> RequestParser::fault() const { return impl_->fault; }

bool RequestParser::has_head() const { return impl_->is_header_done(); }

bool RequestParser::done() const { return impl_->is_done(); }

std::size_t RequestParser::head_bytes() const { return impl_->head_bytes; }

Request& RequestParser::request() { return impl_->request; }

void RequestParser::limit_body(std::size_t bytes) {
    impl_->body_bytes_left = bytes;
    // Needs the finished head. An announced length equal to the limit passes; one byte more is
    // refused before any of the body is read.
    if (announced_length() > bytes) impl_->fault = Fault::body_too_large;
}

std::uint64_t RequestParser::announced_length() const { return impl_->content_length().value_or(0); }

bool RequestParser::is_http_1_0() const { return impl_->is_http_1_0; }

// HTTP/1.0 connections are closed even if the peer asks to keep them.
bool RequestParser::keep_alive() const { return !is_http_1_0() && impl_->keep_alive(); }

Response answer_to(RequestParser::Fault fault) {
    if (fault == RequestParser::Fault::body_too_large)
        return plain_text(413, "Failed to buffer the request body: length limit exceeded");
    return status_only(fault == RequestParser::Fault::head_too_large ? 431 : 400);
}

Framing framing_of(const Response& response, RequestParser& request, bool may_keep_connection) {
    // The rest of a request that was not read to its end would pass for the next one.
    const bool read_whole = request.done() && !request.fault();
    return {.with_body = has_body(response.status) && request.request().method != "HEAD",
            .closes = !may_keep_connection || !read_whole || !request.keep_alive()};
}

std::string head_text(const Response& response, const Framing& framing) {
    const auto reason = http::obsolete_reason(static_cast<http::status>(response.status));
    auto text = fmt::format("HTTP/1.1 {} {}\r\n", response.status, std::string_view(reason));
    const auto out = std::back_inserter(text);
    for (const auto& [name, value] : response.headers) {
        // Checked before the filter, so a line break throws even in a header that would be left
        // out. Written as it is, it would start a header of its own.
        if (breaks_line(name) || breaks_line(value)) throw Error(fmt::format("header '{}' has a line break", name));
        if (!frames_message(name)) fmt::format_to(out, "{}: {}\r\n", name, value);
    }
    // Depends on the status and not on framing.with_body, so an answer to HEAD still tells the
    // length of the body it leaves out.
    if (has_body(response.status)) fmt::format_to(out, "content-length: {}\r\n", response.body.size());
    if (framing.closes) text += "connection: close\r\n";
    text += "\r\n";
    return text;
}

// The explicit length keeps the NUL in the set; a plain literal would end before it.
bool breaks_line(std::string_view text) { return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos; }

}  // namespace tavro::net
