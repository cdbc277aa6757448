#include "imports/rejects.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kSampledLines = 10, kShownRanges = 20, kShownWords = 20;

}  // namespace

void Rejects::add(std::size_t line, const std::vector<LineFault>& faults) {
    if (count_++ < kSampledLines) {
        std::vector<std::string> reasons;
        for (const auto& fault : faults) reasons.push_back(fault.text());
        sample_.push_back({{"line", line}, {"reason", join(reasons, "; ")}});
    }
    for (const auto& fault : faults) {
        auto group = std::ranges::find_if(groups_, [&](const Group& known) {
            return known.first.subject == fault.subject && known.first.refusal.problem == fault.refusal.problem;
        });
        if (group == groups_.end()) group = groups_.insert(group, {fault});
        ++group->lines;
        const auto& cell = fault.refusal.cell;
        const bool is_word = !cell.empty() && cell.find_first_of("123456789") == cell.npos;
        if (is_word && (words_.size() < kShownWords || words_.contains(cell))) ++words_[cell];
        auto& ranges = group->ranges;
        if (!ranges.empty() && ranges.back().second + 1 == line) {
            ranges.back().second = line;
        } else if (ranges.size() <= kShownRanges) {
            ranges.emplace_back(line, line);
        }
    }
}

std::string Rejects::lines_text(const Group& group) {
    std::vector<std::string> texts;
    std::size_t shown = 0;
    for (const auto& [first, last] : group.ranges) {
        if (texts.size() == kShownRanges) break;
        texts.push_back(first == last ? fmt::format("{}", first) : fmt::format("{}-{}", first, last));
        shown += last + 1 - first;
    }
    if (shown < group.lines) texts.push_back(fmt::format("and {} more", group.lines - shown));
    return join(texts, ", ");
}

Json Rejects::reasons() const {
    Json reasons = Json::array();
    for (const auto& group : groups_) reasons.push_back({{"reason", group.first.text()}, {"lines", lines_text(group)}});
    return reasons;
}

std::string Rejects::text() const {
    std::vector<std::string> texts;
    for (const auto& group : groups_)
        texts.push_back(
            fmt::format("{} ({} {})", group.first.text(), group.lines == 1 ? "line" : "lines", lines_text(group)));
    if (!words_.empty()) texts.push_back(question());
    return join(texts, "; ");
}

std::string Rejects::question() const {
    std::vector<std::string> words;
    for (const auto& [word, cells] : words_) words.push_back(fmt::format("'{}' ({})", word, cells));
    return words.empty() ? "" : "give those of these cells in `no_value` that stand for no value: " + join(words, ", ");
}

}  // namespace tavro
