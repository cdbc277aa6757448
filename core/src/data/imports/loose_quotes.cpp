#include "imports/loose_quotes.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace tavro {

namespace {

// The work grows with the third power of this.
constexpr std::size_t kMostPieces = 100;

// Whether the text can be one cell, though its quotes are not doubled. Without quotes around it, it holds no delimiter.
bool can_be_cell(std::string_view text, bool holds_delimiter) {
    if (!text.starts_with('"')) return !holds_delimiter;
    const auto inner = trim(text);
    if (inner.size() > 1 && inner.ends_with('"')) return true;
    return !holds_delimiter && std::ranges::count(text, '"') % 2 == 0;
}

std::string cell_text(std::string_view text) {
    const auto inner = trim(text);
    if (!text.starts_with('"') || inner.size() < 2 || !inner.ends_with('"')) return std::string(text);
    return replace_all(inner.substr(1, inner.size() - 2), "\"\"", "\"");
}

}  // namespace

std::vector<std::string> read_loose_cells(std::string_view line, char delimiter, std::size_t most_cells) {
    // The places where a cell may start, each behind a delimiter, and the end of the line.
    std::vector<std::size_t> starts = {0};
    for (std::size_t at = 0; (at = line.find(delimiter, at)) != line.npos;) starts.push_back(++at);
    const auto pieces = starts.size();
    starts.push_back(line.size() + 1);
    if (pieces > kMostPieces) return {};
    const auto text_between = [&](std::size_t from, std::size_t to) {
        return line.substr(starts[from], starts[to] - 1 - starts[from]);
    };

    // From each start on: in how many ways the rest makes so many cells, and where the first of them ends.
    struct Ways {
        unsigned count = 0;
        std::size_t next = 0;
    };
    std::vector<std::vector<Ways>> ways(pieces + 1, std::vector<Ways>(pieces + 1));
    ways[pieces][0].count = 1;
    for (std::size_t from = pieces; from-- > 0;) {
        for (auto to = from + 1; to <= pieces; ++to) {
            if (!can_be_cell(text_between(from, to), to > from + 1)) continue;
            for (std::size_t cells = 0; cells < pieces; ++cells) {
                if (ways[to][cells].count == 0) continue;
                auto& here = ways[from][cells + 1];
                here = {std::min(here.count + ways[to][cells].count, 2u), to};
            }
        }
    }
    auto cells = std::min(most_cells, pieces);
    while (cells > 0 && ways[0][cells].count == 0) --cells;
    if (ways[0][cells].count != 1) return {};
    std::vector<std::string> read;
    for (std::size_t from = 0; from < pieces; --cells) {
        const auto to = ways[from][cells].next;
        read.push_back(cell_text(text_between(from, to)));
        from = to;
    }
    return read;
}

}  // namespace tavro
