#pragma once

#include <sentencepiece_processor.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace tavro::embedding {

// Cuts text into the pieces of a Unigram vocabulary. Reads a tokenizer.json and leaves the work to SentencePiece, whose
// defaults treat white space as that file's pre-tokenizer does. Any number of threads may use it at once.
class Tokenizer {
  public:
    // Refuses a file that cannot work, or that has ids from `id_limit` up.
    Tokenizer(const std::filesystem::path& file, std::size_t id_limit);

    // `<s>`, the first ids of the text, `</s>`: at most `most` ids, which is 2 or more.
    std::vector<std::int32_t> encode(std::string_view text, std::size_t most) const;

    // Written in a text, it gives its own id.
    struct AddedToken {
        std::string text;
        std::int32_t id;
    };

  private:
    std::int32_t id_of(std::string_view piece) const;
    const AddedToken* added_token_at(std::string_view text) const;
    void encode_stretch(std::string_view stretch, std::vector<std::int32_t>& ids) const;

    sentencepiece::SentencePieceProcessor processor_;
    std::vector<AddedToken> added_tokens_;
    std::int32_t start_id_ = 0;
    std::int32_t end_id_ = 0;
};

}  // namespace tavro::embedding
