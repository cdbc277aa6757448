#include "meaning/hits.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <set>

#include "base/crypto.h"
#include "base/text.h"
#include "db/sql.h"
#include "guard/read.h"

namespace tavro {

namespace {

constexpr std::size_t kFirstWindowPerHit = 5;
// A caller who sees a part of the rows needs more candidates, and each guarded read may scan the table.
constexpr std::size_t kWindowGrowth = 4;
constexpr std::size_t kLargestWindow = 5000;
// Of a caller who sees no more rows than these, only the passages of those rows are candidates.
constexpr std::size_t kFewRows = 1000;

struct FoundPassage {
    float score;
    std::string row_key;
    Passage passage;
};

// What the caller reads of a row. The guarded read cuts long cells, so it gives the text's digest.
struct ReadableRow {
    std::string text_digest;
    Json speaker, time;
};

struct RowText {
    // Empty unless the caller reads exactly the text that is stored.
    std::string text;
    // The text cut as a transcript, once a passage has needed that.
    std::optional<std::vector<Passage>> transcript = {};
};

double shown_score(double score) { return std::round(score * 10000.0) / 10000.0; }

// Those that still exist, in the order of the candidates.
std::vector<FoundPassage> passages_of(db::Connection& db, std::span<const Candidate> candidates) {
    const db::Transaction one_snapshot(db);
    auto row = db.prepare("SELECT hash, speaker, t_start, b0, b1, row_key FROM _tavro_passages WHERE id=?");
    std::vector<FoundPassage> found;
    for (const auto& candidate : candidates) {
        if (row.bind_all(candidate.passage_id).step())
            found.push_back({candidate.score, row.text(5), stored_passage(row)});
        row.reset();
    }
    return found;
}

// A key that only some of the caller's teams show is an expression in the policy's view, and SQLite does not convert a
// text to compare it with the number that an expression gives.
Json keys_as_texts_and_numbers(const std::set<std::string>& keys) {
    Json values = keys;
    for (const auto& key : keys)
        if (const auto number = parse_json(key); number && number->is_number()) values.push_back(*number);
    return values;
}

// Without this, a search would look in vain at every passage of a large table for somebody who sees three of its rows.
void keep_readable(const Caller& caller, const MeaningDefinition& definition, std::vector<Candidate>& candidates) {
    if (caller.sight().sees_every_row(definition.table)) return;
    const auto table = sql::ident(definition.table);
    const Json keys = sql_guard_read(caller, fmt::format("SELECT {} FROM {}", definition.key_text(table), table),
                                     Json::array(), kFewRows);
    if (keys.at("truncated")) return;
    auto db = store_reader(caller.store);
    auto passages = db->prepare("SELECT id FROM _tavro_passages WHERE tbl=? AND row_key=?");
    std::set<std::int64_t> readable;
    for (const Json& key : keys.at("rows")) {
        passages.bind_all(definition.table, key[0]);
        while (passages.step()) readable.insert(passages.integer(0));
        passages.reset();
    }
    std::erase_if(candidates, [&](const Candidate& candidate) { return !readable.contains(candidate.passage_id); });
}

class HitCollector {
  public:
    HitCollector(const Caller& caller, const MeaningDefinition& definition, std::size_t wanted)
        : caller_(caller), definition_(definition), wanted_(wanted) {}

    bool full() const { return hits_.size() >= wanted_; }
    Json take() { return std::move(hits_); }

    void collect(std::span<const Candidate> window) {
        const auto passages = passages_of(*store_reader(caller_.store), window);
        if (passages.empty()) return;
        const auto readable = readable_rows(passages);
        std::map<std::string, RowText> texts;
        for (auto found = passages.begin(); found != passages.end() && !full(); ++found) {
            const auto row = readable.find(found->row_key);
            if (row == readable.end()) continue;
            const auto [text, first_passage] = texts.try_emplace(found->row_key);
            if (first_passage) text->second.text = text_with_digest(found->row_key, row->second.text_digest);
            if (is_current(found->passage, text->second)) add(*found, row->second, text->second);
        }
    }

  private:
    // An empty speaker or time is none, as it was when the passages were cut.
    std::string column_or_null(const std::optional<std::string>& column) const {
        if (!column || !caller_.sight().sees(definition_.table, *column)) return "NULL";
        return fmt::format("nullif({},'')", definition_.qualified(*column));
    }

    std::map<std::string, ReadableRow> readable_rows(const std::vector<FoundPassage>& passages) const {
        std::set<std::string> keys;
        for (const auto& found : passages) keys.insert(found.row_key);
        const Json values = keys_as_texts_and_numbers(keys);
        const auto table = sql::ident(definition_.table);
        const auto query =
            fmt::format("SELECT {}, tavro_sha256({}), {}, {} FROM {} WHERE {} IN ({})", definition_.key_text(table),
                        definition_.qualified(definition_.text_column), column_or_null(definition_.speaker_column),
                        column_or_null(definition_.time_column), table, definition_.qualified(definition_.key_column),
                        join(std::vector<std::string>(values.size(), "?"), ","));
        const Json answer = sql_guard_read(caller_, query, values, values.size());
        std::map<std::string, ReadableRow> rows;
        for (const Json& cells : answer.at("rows"))
            if (cells[1].is_string())
                rows[cells[0].get<std::string>()] = {cells[1].get<std::string>(), cells[2], cells[3]};
        return rows;
    }

    // Reads without a guard. A caller who is in two teams may read some rows plain and others masked, and a mask may
    // leave the length and both ends of a text as they are, so nothing less than the whole text is compared.
    std::string text_with_digest(const std::string& key, std::string_view digest) const {
        const auto query = fmt::format("SELECT {} FROM {} WHERE {} = ?", definition_.qualified(definition_.text_column),
                                       sql::ident(definition_.table), definition_.qualified(definition_.key_column));
        auto text = store_reader(caller_.store)->find<std::string>(query, key).value_or("");
        return digest == hex(sha256(text)) ? text : "";
    }

    bool is_current(const Passage& passage, RowText& row) const {
        if (passage.b0 > passage.b1 || passage.b1 > row.text.size()) return false;
        if (passage_hash(passage.text_in(row.text)) != passage.hash) return false;
        const bool shows_marks =
            (passage.speaker && !definition_.speaker_column) || (passage.t_start && !definition_.time_column);
        return !shows_marks || has_marks_of_text(passage, row);
    }

    // Whether the passage's speaker and time stand in the row's text. They lie outside the passage's range, so its hash
    // does not tell of an edit to them, and they may also come from a column that is hidden from the caller.
    static bool has_marks_of_text(const Passage& passage, RowText& row) {
        if (!row.transcript) row.transcript = split_passages(row.text, "", "");
        return std::ranges::find(*row.transcript, passage) != row.transcript->end();
    }

    void add(const FoundPassage& found, const ReadableRow& row, RowText& text) {
        const Passage& passage = found.passage;
        const bool marked = (passage.speaker || passage.t_start) && has_marks_of_text(passage, text);
        const auto told = [&](const Json& in_column, const std::optional<std::string>& in_text) {
            return in_column.is_null() && marked ? or_null(in_text) : in_column;
        };
        hits_.push_back({{"table", definition_.table},
                         {"row_key", found.row_key},
                         {"column", definition_.text_column},
                         {"text", clean_utf8(passage.text_in(text.text))},
                         {"speaker", told(row.speaker, passage.speaker)},
                         {"t_start", told(row.time, passage.t_start)},
                         {"score", shown_score(found.score)},
                         {"link", {{"table", definition_.table}, {"row_key", found.row_key}}}});
    }

    const Caller& caller_;
    const MeaningDefinition& definition_;
    const std::size_t wanted_;
    Json hits_ = Json::array();
};

}  // namespace

Json best_readable_passages(const Caller& caller, const MeaningDefinition& definition,
                            std::vector<Candidate> candidates, std::size_t k) {
    // Under a mask on every row there is nothing to look for. A masked key cannot name its row.
    const Sight& sight = caller.sight();
    if (sight.mask(definition.table, definition.text_column) || sight.mask(definition.table, definition.key_column))
        return Json::array();

    keep_readable(caller, definition, candidates);
    // The last digits of a score depend on the texts that were indexed together.
    if (!caller.sees_everything())
        for (auto& candidate : candidates) candidate.score = static_cast<float>(shown_score(candidate.score));
    std::ranges::stable_sort(candidates, std::greater(), &Candidate::score);
    HitCollector hits(caller, definition, k);
    std::span<const Candidate> rest(candidates);
    for (auto size = kFirstWindowPerHit * k; !hits.full() && !rest.empty();
         size = std::min(size * kWindowGrowth, kLargestWindow)) {
        const auto window = rest.first(std::min(size, rest.size()));
        hits.collect(window);
        rest = rest.subspan(window.size());
    }
    return hits.take();
}

}  // namespace tavro
