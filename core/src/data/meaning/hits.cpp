#include "meaning/hits.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "base/text.h"
#include "db/sql.h"
#include "guard/read.h"

namespace tavro {

namespace {

constexpr std::size_t kFirstWindowPerHit = 5;
// A caller who sees few rows needs many candidates, and each guarded read may scan the table.
constexpr std::size_t kWindowGrowth = 4;
constexpr std::size_t kLargestWindow = 5000;

struct FoundPassage {
    float score;
    std::string row_key;
    Passage passage;
};

// What the caller reads of a row.
struct ReadableRow {
    Json fingerprint, speaker, time;
};

// The whole text of a row, read without a guard: the guarded read cuts long cells.
struct RowText {
    std::string text;
    Json fingerprint;
};

// Brings the best candidates to the front, in their order, and gives them.
std::span<const Candidate> best_of(std::span<Candidate> candidates, std::size_t count) {
    const auto best = candidates.first(std::min(count, candidates.size()));
    std::ranges::partial_sort(candidates, best.end(), [](const Candidate& a, const Candidate& b) {
        return a.score != b.score ? a.score > b.score : a.passage_id < b.passage_id;
    });
    return best;
}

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

class HitCollector {
  public:
    HitCollector(Store& store, const Sight& sight, const MeaningDefinition& definition, std::size_t wanted)
        : store_(store), sight_(sight), definition_(definition), wanted_(wanted) {}

    bool full() const { return hits_.size() >= wanted_; }
    Json take() { return std::move(hits_); }

    void collect(std::span<const Candidate> window) {
        const auto passages = passages_of(*store_reader(store_), window);
        if (passages.empty()) return;
        const auto readable = readable_rows(passages);
        std::map<std::string, RowText> texts;
        for (auto found = passages.begin(); found != passages.end() && !full(); ++found) {
            const auto row = readable.find(found->row_key);
            if (row == readable.end()) continue;
            const auto [text, first_passage] = texts.try_emplace(found->row_key);
            if (first_passage) text->second = row_text(found->row_key);
            add_if_current(*found, row->second, text->second);
        }
    }

  private:
    // The length of the text and both its ends. They tell whether the caller reads the text that is stored.
    std::string fingerprint_columns() const {
        return fmt::format("length({0}), substr({0}, 1, 40), substr({0}, -40)",
                           definition_.qualified(definition_.text_column));
    }

    std::string column_or_null(const std::optional<std::string>& column) const {
        return column && sight_.sees(definition_.table, *column) ? definition_.qualified(*column) : "NULL";
    }

    std::map<std::string, ReadableRow> readable_rows(const std::vector<FoundPassage>& passages) const {
        std::set<std::string> keys;
        for (const auto& found : passages) keys.insert(found.row_key);
        const auto query =
            fmt::format("SELECT CAST({0} AS TEXT), {1}, {2}, {3} FROM {4} WHERE {0} IN ({5})",
                        definition_.qualified(definition_.key_column), fingerprint_columns(),
                        column_or_null(definition_.speaker_column), column_or_null(definition_.time_column),
                        sql::ident(definition_.table), join(std::vector<std::string>(keys.size(), "?"), ","));
        const Json answer = sql_guard_read(store_, sight_.person(), query, keys, keys.size());
        std::map<std::string, ReadableRow> rows;
        for (const Json& cells : answer.at("rows"))
            rows[cells[0].get<std::string>()] = {Json::array({cells[1], cells[2], cells[3]}), cells[4], cells[5]};
        return rows;
    }

    // Has no fingerprint when the row is gone or holds no text.
    RowText row_text(const std::string& key) const {
        const auto query = fmt::format("SELECT {}, {} FROM {} WHERE {} = ?",
                                       definition_.qualified(definition_.text_column), fingerprint_columns(),
                                       sql::ident(definition_.table), definition_.qualified(definition_.key_column));
        auto db = store_reader(store_);
        for (auto& row : db->query(query, key)) {
            if (row.type(0) == SQLITE_TEXT)
                return {row.text(0), Json::array({row.integer(1), clean_utf8(row.view(2)), clean_utf8(row.view(3))})};
        }
        return {};
    }

    void add_if_current(const FoundPassage& found, const ReadableRow& row, const RowText& stored) {
        const Passage& passage = found.passage;
        if (row.fingerprint != stored.fingerprint || passage.b0 > passage.b1 || passage.b1 > stored.text.size()) return;
        const auto text = passage.text_in(stored.text);
        if (passage_hash(text) != passage.hash) return;

        const auto mark = [](const std::optional<std::string>& value) { return value ? Json(*value) : Json(); };
        hits_.push_back({{"table", definition_.table},
                         {"row_key", found.row_key},
                         {"column", definition_.text_column},
                         {"text", clean_utf8(text)},
                         {"speaker", definition_.speaker_column ? row.speaker : mark(passage.speaker)},
                         {"t_start", definition_.time_column ? row.time : mark(passage.t_start)},
                         {"score", std::round(found.score * 10000.0) / 10000.0},
                         {"link", {{"table", definition_.table}, {"row_key", found.row_key}}}});
    }

    Store& store_;
    const Sight& sight_;
    const MeaningDefinition& definition_;
    const std::size_t wanted_;
    Json hits_ = Json::array();
};

}  // namespace

Json best_readable_passages(Store& store, const Sight& sight, const MeaningDefinition& definition,
                            std::vector<Candidate> candidates, std::size_t k) {
    // A mask may leave the length and both ends of a text as they are. A masked key cannot name its row.
    if (sight.mask(definition.table, definition.text_column) || sight.mask(definition.table, definition.key_column))
        return Json::array();

    HitCollector hits(store, sight, definition, k);
    std::span<Candidate> rest(candidates);
    for (auto size = kFirstWindowPerHit * k; !hits.full() && !rest.empty();
         size = std::min(size * kWindowGrowth, kLargestWindow)) {
        const auto window = best_of(rest, size);
        hits.collect(window);
        rest = rest.subspan(window.size());
    }
    return hits.take();
}

}  // namespace tavro
