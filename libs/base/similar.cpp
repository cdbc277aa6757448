#include "base/similar.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "base/text.h"

namespace tavro {

namespace {

// Letters and digits alone, so that `rateLimit`, `rate-limit` and `rate_limit` are one name.
std::string letters_of(std::string_view name) {
    auto letters = ascii_lower(name);
    std::erase_if(letters, [](char c) { return !is_lower_or_digit(c); });
    return letters;
}

// How many letters are missing, added or exchanged.
std::size_t difference(std::string_view a, std::string_view b) {
    std::vector<std::size_t> row(b.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (std::size_t i = 0; i < a.size(); ++i) {
        auto diagonal = std::exchange(row[0], i + 1);
        for (std::size_t j = 0; j < b.size(); ++j) {
            const std::size_t exchanged = diagonal + (a[i] != b[j] ? 1 : 0);
            diagonal = row[j + 1];
            row[j + 1] = std::min({exchanged, diagonal + 1, row[j] + 1});
        }
    }
    return row.back();
}

// Whether the name has these words, one after the other.
bool has_words(std::string_view name, std::string_view words) {
    return fmt::format("_{}_", name).find(fmt::format("_{}_", words)) != std::string::npos;
}

}  // namespace

std::optional<std::string> name_meant(std::string_view written, std::span<const std::string> known) {
    const auto letters = letters_of(written);
    const auto most = letters.size() / 4 + 1;
    std::optional<std::string> meant;
    auto least = most + 1;
    for (const auto& name : known) {
        const auto last = std::string_view(name).substr(name.rfind('.') + 1);
        // A part of a longer name is less sure than a slip of the pen.
        const auto distance = has_words(last, ascii_lower(written)) ? most : difference(letters, letters_of(last));
        if (distance >= least) continue;
        least = distance;
        meant = name;
    }
    return meant;
}

}  // namespace tavro
