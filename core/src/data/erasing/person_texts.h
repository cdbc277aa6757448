#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace re2 {
class RE2;
}

namespace tavro {

// The texts by which a person is found, such as their address and their name.
class PersonTexts {
  public:
    // Refuses a text that says nothing, and so would be found everywhere. "ana@example.com.br" is somebody else's
    // address, and "export-ana@example.com.csv" a file with hers: both hold "ana@example.com" only
    // `in_longer_addresses`.
    explicit PersonTexts(std::span<const std::string> texts, bool in_longer_addresses = false);

    // Whether the value holds one of them, in whatever capitals and under the escapes of JSON and of web addresses.
    // Only a whole one counts: "diana@example.com" does not hold "ana@example.com", and "Mariana" does not hold "Ana".
    bool are_in(std::string_view value) const;
    // The same for bytes in whatever encoding.
    bool are_in_bytes(std::string_view bytes) const;
    // Whether the value breaks off within one of them, as a record that was cut.
    bool are_cut_in(std::string_view value) const;

  private:
    struct Text {
        std::string letters;
        bool is_address;  // or another name without blanks, in which dots and hyphens join what they stand between
        // Finds what may be the text in another encoding than UTF-8, since to read a file in each of those takes long.
        std::shared_ptr<const re2::RE2> bytes;
    };
    static bool begins_whole(const Text& text, std::string_view value, std::size_t at);
    static bool ends_whole(const Text& text, std::string_view value, std::size_t end);
    static bool is_in(const Text& text, std::string_view value);
    static bool is_cut_in(const Text& text, std::string_view value);

    std::vector<Text> texts_;
};

}  // namespace tavro
