/*
 * Builds random HTTP answers, either ones that a correct reader decodes exactly or ones broken in
 * a chosen way. For a good answer letters() picks a character set, good() encodes the value in it,
 * and framed() adds compression and chunks; bad() picks one of fourteen faults. All choices draw
 * from one seeded generator, so an added or moved draw changes every later answer for the same
 * seed.
 */
#include "hostile/answers.h"

#include <fmt/format.h>
#include <unicode/ucnv.h>
#include <zlib.h>

#include <array>

#include "base/error.h"

namespace tavro::test {

namespace {

// 15 asks for the largest window, 32 KB, in a zlib wrapper; adding 16 selects gzip instead. HTTP's
// "deflate" means the zlib form.
enum class Wrapping { gzip = 31, zlib = 15 };  // zlib's numbers

std::string compressed(std::string_view text, Wrapping wrapping) {
    z_stream stream{};
    deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, static_cast<int>(wrapping), 8, Z_DEFAULT_STRATEGY);
    // deflateBound() needs the initialized stream. Its upper limit gives enough room for a single
    // deflate() call with Z_FINISH, after which the result shrinks to the bytes written.
    std::string result(deflateBound(&stream, text.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(result.data());
    stream.avail_out = static_cast<uInt>(result.size());
    deflate(&stream, Z_FINISH);
    result.resize(stream.total_out);
    deflateEnd(&stream);
    return result;
}

// 200 MB of blanks.
const std::string& bomb() {
    // Compressed on first use and then kept, since the 209,715,200 blanks are costly to build.
    // Initialization of a local static is safe when several threads arrive at once.
    static const std::string bytes = compressed(std::string(200 << 20, ' '), Wrapping::gzip);
    return bytes;
}

std::string encoded(const std::string& text, const char* charset) {
    // Four bytes for each UTF-8 byte leave ample room, for instance when an ASCII letter doubles
    // in UTF-16. ICU replaces characters that the target lacks without reporting a failure, so
    // callers must pass only text that it can hold.
    std::string result(text.size() * 4, '\0');
    UErrorCode status = U_ZERO_ERROR;
    const auto length = ucnv_convert(charset, "UTF-8", result.data(), static_cast<int32_t>(result.size()), text.data(),
                                     static_cast<int32_t>(text.size()), &status);
    if (U_FAILURE(status)) throw Error(fmt::format("{}: {}", charset, u_errorName(status)));
    result.resize(static_cast<std::size_t>(length));
    return result;
}

// Each head line must bring its own line end, because only the blank line before the body is added
// here.
std::string message(std::string_view head_lines, std::string_view body) {
    return fmt::format("HTTP/1.1 200 OK\r\n{}\r\n{}", head_lines, body);
}

}  // namespace

// Each character in a row must exist in that row's character set, or a good answer could not be
// read back exactly.
const Answers::Charset Answers::kCharsets[] = {
    {"utf-8", "añ€漢😀\u2028"}, {"windows-1252", "aéü€"},   {"iso-8859-2", "aŁódź"}, {"windows-1251", "aМир"},
    {"koi8-r", "aМир"},        {"shift_jis", "a漢字かな"}, {"euc-jp", "a漢字かな"}, {"gb18030", "a汉字😀"},
    {"big5", "a漢字"},         {"euc-kr", "a한글"},        {"utf-16le", "a漢😀"},    {"ibm866", "aМир"},
};

std::string Answers::letters() {
    // The choice stays in force until the next call, so the letters must be drawn before the
    // good() that sends them.
    charset_ = &kCharsets[below(std::size(kCharsets))];
    std::string text;
    for (auto left = below(200); left > 0; --left) text += charset_->letters;
    return text;
}

Reply Answers::good(const Json& value) {
    // Before any call of letters() the answer is in UTF-8.
    const std::string name = charset_ ? charset_->name : "utf-8";
    return framed(encoded(json_text(value), name.c_str()), "application/json; charset=" + name);
}

Reply Answers::good_in_utf8(const Json& value) { return framed(json_text(value), "application/json"); }

Reply Answers::framed(std::string body, std::string type) {
    const char* encoding = nullptr;
    // One third each stay plain, become gzip or become deflate. Compression comes before the
    // cutting below, so a piece may end anywhere inside the compressed data.
    if (const auto choice = below(3); choice > 0) {
        encoding = choice == 1 ? "gzip" : "deflate";
        body = compressed(body, choice == 1 ? Wrapping::gzip : Wrapping::zlib);
    }
    auto reply = Reply::text(body);
    if (below(2) == 0) {
        std::vector<std::string> pieces;
        // A piece may ask for more than is left, and substr() then stops at the end. With 10 bytes
        // and draws of 4 and 9, the pieces hold 4 and 6 bytes. An empty body never enters the
        // loop, so below() is not given 0.
        for (std::size_t at = 0, size = 0; at < body.size(); at += size)
            pieces.push_back(body.substr(at, size = 1 + below(body.size())));
        reply = Reply::stream(std::move(pieces));
    }
    reply = reply.header("content-type", std::move(type));
    return encoding ? reply.header("content-encoding", encoding) : reply;
}

std::string Answers::bytes(std::size_t most) {
    // The length stays below the given bound and may be 0.
    std::string text(below(most), '\0');
    for (char& c : text) c = static_cast<char>(below(256));
    return text;
}

// Cut, changed, repeated or filled up at some place.
std::string Answers::damaged(std::string text) {
    // One to three changes are made. A cut at 0 empties the text and ends the loop, since no place
    // is left to draw.
    for (auto left = 1 + below(3); left > 0 && !text.empty(); --left) {
        const auto at = below(text.size());
        switch (below(4)) {
            case 0:
                text.resize(at);
                break;
            case 1:
                text[at] = static_cast<char>(below(256));
                break;
            case 2:
                text.insert(at, text.substr(below(text.size())));
                break;
            default:
                text.insert(at, bytes(100));
        }
    }
    return text;
}

Json Answers::wrong_kind() {
    // These are valid JSON of an unexpected shape. The whole table is built on each call, so the
    // length of the last entry is drawn even when another one is chosen.
    const Json kinds[] = {nullptr,
                          false,
                          1e300,
                          "text",
                          Json::array(),
                          Json::object(),
                          {{"result", Json::object()}},
                          {{"error", 7}},
                          {{"jsonrpc", "2.0"}, {"id", -1}, {"result", {{"tools", "none"}}}},
                          {{"access_token", Json::array()}, {"expires_in", "soon"}},
                          std::vector<Json>(1 + below(100'000), Json::array())};
    return kinds[below(std::size(kinds))];
}

Reply Answers::bad(const Json& value) {
    const auto body = json_text(value);
    // The length fits the undamaged body, so a change to the body's size in the first case also
    // makes this header wrong.
    const auto length = fmt::format("Content-Type: application/json\r\nContent-Length: {}\r\n", body.size());
    switch (below(14)) {
        case 0:
            return Reply::raw(damaged(message(length, body)));
        case 1:
            return Reply::text(damaged(body)).header("content-type", "application/json");
        case 2: {  // every encoding that ICU knows, also the web's
            const auto* name =
                ucnv_getAvailableName(static_cast<int32_t>(below(static_cast<std::size_t>(ucnv_countAvailable()))));
            return Reply::text(bytes(2000)).header("content-type", fmt::format("text/plain; charset={}", name));
        }
        case 3:
            return Reply::text(damaged(compressed(body, Wrapping::gzip))).header("content-encoding", "gzip");
        case 4: {
            static constexpr std::array kEncodings = {"gzip", "deflate", "br", "zstd", "compress", "gzip, gzip", "x"};
            return Reply::text(bytes(2000)).header("content-encoding", kEncodings[below(kEncodings.size())]);
        }
        case 5:
            return Reply::text(bomb()).header("content-encoding", "gzip");
        case 6:
            // The nesting is never closed and the data never ends, so the reader itself has to set
            // a limit.
            return Reply::endless(std::string(100'000, '['));
        case 7:
            // Up to a million open brackets would exhaust the stack of a parser that recurses
            // without a depth limit.
            return Reply::text(std::string(1 + below(1'000'000), '[')).header("content-type", "application/json");
        case 8:
            return Reply::json(wrong_kind());
        case 9:  // folded lines, and two lengths
            return Reply::raw(
                message("Content-Type: application/\r\n json\r\n\tx\r\nContent-Length: 1\r\n" + length, body));
        case 10: {  // a head without an end
            std::string lines;
            for (auto left = below(20'000); left > 0; --left) lines += fmt::format("x-{}: {}\r\n", left, body);
            return Reply::raw(message(lines, body));
        }
        case 11: {
            std::string answers;
            // Interim answers may precede the final one, and up to 4,999 of them come here before
            // a correct answer.
            for (auto left = below(5'000); left > 0; --left) answers += "HTTP/1.1 103 Early Hints\r\n\r\n";
            return Reply::raw(answers + message(length, body));
        }
        case 12:
            // The relative target leads back to the same path, so following it can go round in
            // circles; the other is a link-local address.
            return Reply::status(302).header("location", below(2) == 0 ? "?again" : "http://169.254.169.254/" + body);
        default:
            // The body is right but the status varies from 200 to 529: a draw of 3 and 29 gives
            // 100 * 5 + 29.
            return Reply::text(body, 100 * static_cast<int>(2 + below(4)) + static_cast<int>(below(30)));
    }
}

}  // namespace tavro::test
