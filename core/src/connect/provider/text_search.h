#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// Finds many texts in another one in a single pass (the algorithm of Aho and Corasick). Its time grows with the length
// of the text that is searched, however many texts are wanted and whatever stands in them.
class TextSearch {
  public:
    // None may be empty.
    explicit TextSearch(std::vector<std::string> wanted = {});

    // Tells where each wanted text stands, by ascending ends. Of those that end at the same place, only the longest.
    void find(std::string_view text, const std::function<void(std::size_t start, std::size_t end)>& found) const;

  private:
    // One beginning of a wanted text. Its continuations by one byte lie one after another, by that byte.
    struct Node {
        unsigned char byte = 0;  // its last
        std::uint16_t continuations = 0;
        std::uint32_t first_continuation = 0;
        std::uint32_t shorter = 0;  // the longest other node that it ends with
        std::uint32_t found = 0;    // the length of the longest wanted text that it ends with; 0 for none
    };
    // The longest node that this one ends with after one more byte.
    std::uint32_t next(std::uint32_t node, unsigned char byte) const;

    std::vector<Node> nodes_;  // the first one stands for no text, and shorter ones come before longer ones
    std::array<std::uint32_t, 256> first_{};  // the nodes of one byte; 0 for none
};

}  // namespace tavro
