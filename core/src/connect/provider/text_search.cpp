#include "provider/text_search.h"

#include <algorithm>
#include <deque>
#include <span>

namespace tavro {

TextSearch::TextSearch(std::vector<std::string> wanted) : nodes_(1) {
    std::ranges::sort(wanted);
    // The wanted texts that begin with each node, and the node's length.
    struct Beginning {
        std::span<const std::string> texts;
        std::size_t length;
    };
    std::deque<Beginning> waiting = {{wanted, 0}};
    for (std::uint32_t node = 0; node < nodes_.size(); ++node) {
        auto [texts, length] = waiting.front();
        waiting.pop_front();
        nodes_[node].found = nodes_[nodes_[node].shorter].found;
        for (; !texts.empty() && texts.front().size() == length; texts = texts.subspan(1))
            nodes_[node].found = static_cast<std::uint32_t>(length);
        nodes_[node].first_continuation = static_cast<std::uint32_t>(nodes_.size());
        while (!texts.empty()) {
            const char byte = texts.front()[length];
            const auto end = std::ranges::find_if(texts, [&](const auto& text) { return text[length] != byte; });
            const auto count = static_cast<std::size_t>(end - texts.begin());
            const auto last = static_cast<unsigned char>(byte);
            if (node == 0) first_[last] = static_cast<std::uint32_t>(nodes_.size());
            const auto shorter = node == 0 ? 0 : next(nodes_[node].shorter, last);
            nodes_.push_back({.byte = last, .shorter = shorter});
            waiting.push_back({texts.first(count), length + 1});
            ++nodes_[node].continuations;
            texts = texts.subspan(count);
        }
    }
}

std::uint32_t TextSearch::next(std::uint32_t node, unsigned char byte) const {
    for (; node != 0; node = nodes_[node].shorter) {
        const auto& [last, count, first, shorter, found] = nodes_[node];
        const auto continuations = std::span(nodes_).subspan(first, count);
        const auto fitting = std::ranges::lower_bound(continuations, byte, {}, &Node::byte);
        if (fitting != continuations.end() && fitting->byte == byte)
            return first + static_cast<std::uint32_t>(fitting - continuations.begin());
    }
    return first_[byte];
}

void TextSearch::find(std::string_view text, const std::function<void(std::size_t, std::size_t)>& found) const {
    std::uint32_t node = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        node = next(node, static_cast<unsigned char>(text[at]));
        if (const auto length = nodes_[node].found) found(at + 1 - length, at + 1);
    }
}

}  // namespace tavro
