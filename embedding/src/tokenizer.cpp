#include "tokenizer.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/crypto.h"
#include "base/error.h"
#include "base/files.h"
#include "base/json_view.h"

namespace tavro::embedding {

namespace {

// SentencePiece needs some 200 bytes for each piece of a text, so a long text is given to it in slices.
constexpr std::size_t kSliceBytes = 8192;

// One Protocol Buffers message. SentencePiece loads its model from one, and Debian ships no header for writing it.
class Message {
  public:
    Message& integer(unsigned field, std::uint64_t value) {
        varint(field << 3 | 0);
        varint(value);
        return *this;
    }
    Message& bytes(unsigned field, std::string_view value) {
        varint(field << 3 | 2);
        varint(value.size());
        written_ += value;
        return *this;
    }
    Message& real(unsigned field, float value) {
        varint(field << 3 | 5);
        const auto bits = std::bit_cast<std::uint32_t>(value);
        for (unsigned shift = 0; shift < 32; shift += 8) written_ += static_cast<char>(bits >> shift);
        return *this;
    }
    const std::string& written() const { return written_; }

  private:
    void varint(std::uint64_t value) {
        for (; value >= 0x80; value >>= 7) written_ += static_cast<char>(value | 0x80);
        written_ += static_cast<char>(value);
    }

    std::string written_;
};

// The field numbers and piece types of SentencePiece's model message.
enum ModelField : unsigned { kPiece = 1, kNormalizer = 3 };
enum PieceField : unsigned { kPieceText = 1, kPieceScore = 2, kPieceType = 3 };
enum NormalizerField : unsigned { kCharacterMap = 2 };
enum PieceType : unsigned { kNormal = 1, kUnknown = 2, kControl = 3 };

std::uint32_t number_at(std::string_view bytes, std::size_t index) {
    std::uint32_t number;
    std::memcpy(&number, bytes.data() + index * sizeof number, sizeof number);
    return number;
}

// Walks every path that a look-up can take in a trie that is stored as a double array of 32-bit units. SentencePiece
// follows its offsets without looking where they lead, and has room for 32 keys that begin one text.
bool is_sound_trie(std::string_view trie, std::size_t text_bytes) {
    constexpr std::uint32_t kUnitsInBlock = 256, kHoldsValue = 0x80000000, kEndsKey = 0x100, kLabel = 0xFF;
    constexpr int kMostKeysOnPath = 32;
    const std::size_t units = trie.size() / 4;
    if (units == 0 || units % kUnitsInBlock != 0) return false;
    const auto offset = [](std::uint32_t unit) { return (unit >> 10) << ((unit & 0x200) >> 6); };

    std::vector<int> most_keys_before(units, -1);
    std::vector<std::pair<std::size_t, int>> waiting = {{offset(number_at(trie, 0)), 0}};
    while (!waiting.empty()) {
        const auto [node, keys] = waiting.back();
        waiting.pop_back();
        if (node >= units || keys > kMostKeysOnPath) return false;
        if (keys <= most_keys_before[node]) continue;
        most_keys_before[node] = keys;
        for (std::uint32_t byte = 0; byte < kUnitsInBlock; ++byte) {
            const auto unit = number_at(trie, node ^ byte);
            if ((unit & (kHoldsValue | kLabel)) != byte) continue;
            const std::size_t child = node ^ byte ^ offset(unit);
            const bool ends_key = (unit & kEndsKey) != 0;
            if (ends_key && (child >= units || (number_at(trie, child) & ~kHoldsValue) >= text_bytes)) return false;
            waiting.emplace_back(child, keys + ends_key);
        }
    }
    return true;
}

// A character map is the length of a trie in 4 bytes, the trie, and the replacement texts, each ended by a zero byte.
void check_character_map(std::string_view map) {
    if (map.size() < 4 || number_at(map, 0) >= map.size() - 4) throw Error("the character map is shorter than it says");
    const auto trie = map.substr(4, number_at(map, 0)), texts = map.substr(4 + trie.size());
    if (texts.back() != '\0' || !is_sound_trie(trie, texts.size())) throw Error("the character map is damaged");
}

// Empty when the normalizer has none.
std::string character_map(JsonView normalizer) {
    if (const auto text = normalizer.text("precompiled_charsmap"); !text.empty()) {
        auto map = unbase64(text);
        if (!map) throw Error("the character map is not Base64");
        check_character_map(*map);
        return std::move(*map);
    }
    for (const JsonView step : normalizer.list("normalizers"))
        if (auto map = character_map(step); !map.empty()) return map;
    return {};
}

std::vector<Tokenizer::AddedToken> added_tokens(JsonView file, std::size_t id_limit) {
    std::vector<Tokenizer::AddedToken> tokens;
    for (const JsonView token : file.list("added_tokens")) {
        const auto id = token.maybe_count("id");
        if (!id || static_cast<std::size_t>(*id) >= id_limit) throw Error("an added token has no embedding");
        if (auto text = token.text("content"); !text.empty())
            tokens.push_back({std::move(text), static_cast<std::int32_t>(*id)});
    }
    return tokens;
}

std::string model_message(JsonView file, const std::vector<Tokenizer::AddedToken>& added, std::size_t id_limit) {
    const JsonView model = file["model"];
    if (model.has("type") && model.text("type") != "Unigram") throw Error("the model is not Unigram");
    const Json& vocabulary = model.list("vocab");
    if (vocabulary.size() > id_limit) throw Error("the vocabulary is larger than the embedding table");

    Message message;
    const auto unknown_id = model.id("unk_id");
    std::int32_t id = 0;
    for (const Json& pair : vocabulary) {
        if (!pair.is_array() || pair.size() != 2 || !pair[0].is_string() || !pair[1].is_number())
            throw Error("the vocabulary is no list of pieces with scores");
        const bool is_added = std::ranges::find(added, id, &Tokenizer::AddedToken::id) != added.end();
        Message piece;
        piece.bytes(kPieceText, pair[0].text())
            .real(kPieceScore, pair[1].get<float>())
            .integer(kPieceType, id == unknown_id ? kUnknown : (is_added ? kControl : kNormal));
        message.bytes(kPiece, piece.written());
        ++id;
    }
    return message.bytes(kNormalizer, Message().bytes(kCharacterMap, character_map(file["normalizer"])).written())
        .written();
}

// A slice ends before a blank where it can, because no piece reaches across one, and else between two characters.
std::size_t slice_size(std::string_view text) {
    if (text.size() <= kSliceBytes) return text.size();
    if (const auto blank = text.find_last_of(" \t\r\n", kSliceBytes); blank != text.npos && blank > 0) return blank;
    std::size_t size = kSliceBytes;
    while (size > kSliceBytes - 3 && (text[size] & 0xC0) == 0x80) --size;
    return size;
}

}  // namespace

Tokenizer::Tokenizer(const std::filesystem::path& file, std::size_t id_limit) {
    const auto json = parse_json(read_file(file));
    if (!json) throw Error("the file is not JSON");
    added_tokens_ = added_tokens(*json, id_limit);
    const auto status = processor_.LoadFromSerializedProto(model_message(*json, added_tokens_, id_limit));
    if (!status.ok()) throw Error(status.ToString());
    start_id_ = id_of("<s>");
    end_id_ = id_of("</s>");
}

std::int32_t Tokenizer::id_of(std::string_view piece) const {
    const int id = processor_.PieceToId(piece);
    if (processor_.IsUnknown(id)) throw Error(fmt::format("the vocabulary has no {}", piece));
    return id;
}

const Tokenizer::AddedToken* Tokenizer::added_token_at(std::string_view text) const {
    const auto found = std::ranges::find_if(added_tokens_, [&](auto& token) { return text.starts_with(token.text); });
    return found == added_tokens_.end() ? nullptr : &*found;
}

void Tokenizer::encode_stretch(std::string_view stretch, std::vector<std::int32_t>& ids) const {
    std::vector<int> pieces;
    if (const auto status = processor_.Encode(stretch, &pieces); !status.ok()) throw Error("a text has no pieces");
    ids.insert(ids.end(), pieces.begin(), pieces.end());
}

std::vector<std::int32_t> Tokenizer::encode(std::string_view text, std::size_t most) const {
    std::vector<std::int32_t> ids = {start_id_};
    while (!text.empty() && ids.size() < most - 1) {
        if (const auto* token = added_token_at(text)) {
            ids.push_back(token->id);
            text.remove_prefix(token->text.size());
            continue;
        }
        const auto limit = slice_size(text);
        std::size_t size = 1;
        while (size < limit && !added_token_at(text.substr(size))) ++size;
        encode_stretch(text.substr(0, size), ids);
        text.remove_prefix(size);
    }
    ids.resize(std::min(ids.size(), most - 1));
    ids.push_back(end_id_);
    return ids;
}

}  // namespace tavro::embedding
