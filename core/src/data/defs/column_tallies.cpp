#include "defs/column_tallies.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <tuple>

#include "db/memory.h"
#include "guard/read.h"

namespace tavro {

namespace {

constexpr std::size_t kFrequent = 5;

// A value where it stands, ordered as SQLite orders values: numbers, texts, blobs. Two that are the same to SQLite have
// the same numbers and the same bytes.
struct Look {
    int type = SQLITE_NULL;
    double real = 0;
    std::int64_t integer = 0;  // tells whole numbers apart that are too large for a real one
    std::string_view bytes = {};

    auto place() const { return std::tuple(std::max(type, SQLITE_FLOAT), real, integer, bytes); }
    bool operator<(const Look& other) const { return place() < other.place(); }

    std::uint64_t hash() const {
        constexpr std::uint64_t kSpread = 0x9E3779B97F4A7C15;
        const std::hash<std::string_view> hash;
        if (type == SQLITE_TEXT || type == SQLITE_BLOB) return hash(bytes) + type * kSpread;
        const std::pair number(real, integer);
        return hash({reinterpret_cast<const char*>(&number), sizeof number});
    }
};

// A real number that is whole looks like the integer.
Look look_at_real(double real) {
    constexpr double kEnd = 9223372036854775808.0;
    const bool has_integer = real >= -kEnd && real < kEnd;
    // Adding 0 makes 0 of -0.
    return {SQLITE_FLOAT, real + 0.0, has_integer ? static_cast<std::int64_t>(real) : 0};
}

Look look_at(const db::Statement& row, int column) {
    switch (const int type = row.type(column)) {
        case SQLITE_INTEGER:
            return {type, static_cast<double>(row.integer(column)), row.integer(column)};
        case SQLITE_FLOAT:
            return look_at_real(row.real(column));
        case SQLITE_NULL:
            return {};
        default: {
            const auto* bytes = static_cast<const char*>(sqlite3_column_blob(row.handle(), column));
            const auto size = static_cast<std::size_t>(sqlite3_column_bytes(row.handle(), column));
            return {type, 0, 0, {bytes, size}};
        }
    }
}

// How often each hash came.
class Counts {
  public:
    explicit Counts(std::size_t most) : most_(most) {}

    // Gives how often the hash has come by now.
    std::uint32_t add(std::uint64_t hash) {
        if (distinct_ >= slots_.size() / 4 * 3) grow();
        auto& slot = slot_of(hash);
        if (slot.count == 0) ++distinct_;
        slot.hash = hash;
        return ++slot.count;
    }
    // Has the processor fetch the hash's place, which is seldom near the last one.
    void fetch(std::uint64_t hash) const {
        if (!slots_.empty()) __builtin_prefetch(&slots_[place_of(hash)]);
    }
    std::size_t distinct() const { return distinct_; }

  private:
    struct Slot {
        std::uint64_t hash;
        std::uint32_t count;  // 0 in a free slot
    };
    using Slots = std::vector<Slot, db::Allocator<Slot>>;

    std::size_t place_of(std::uint64_t hash) const {
        return static_cast<std::size_t>(static_cast<unsigned __int128>(hash) * slots_.size() >> 64);
    }

    // That of the hash, or the free one where it belongs.
    Slot& slot_of(std::uint64_t hash) {
        auto place = place_of(hash);
        while (slots_[place].count != 0 && slots_[place].hash != hash)
            if (++place == slots_.size()) place = 0;
        return slots_[place];
    }

    // A column with very many values may have another one in each row. Room for all of them at once takes less memory
    // than twice as much again and again.
    void grow() {
        constexpr std::size_t kFewest = 64, kMany = 1 << 18;
        const auto twice = std::max(kFewest, slots_.size() * 2);
        const Slots old = std::exchange(slots_, Slots(twice > kMany ? std::max(twice, most_ / 3 * 4 + 4) : twice));
        for (const auto& slot : old)
            if (slot.count != 0) slot_of(slot.hash) = slot;
    }

    std::size_t most_;
    Slots slots_;
    std::size_t distinct_ = 0;
};

struct Kept {
    Look value;  // whose bytes are gone
    std::basic_string<char, std::char_traits<char>, db::Allocator<char>> bytes;
    std::uint64_t hash;
    std::uint32_t count;

    Kept(const Look& value, std::uint64_t hash, std::uint32_t count)
        : value(value), bytes(value.bytes), hash(hash), count(count) {}

    Look look() const { return {value.type, value.real, value.integer, bytes}; }
    Json shown() const {
        switch (value.type) {
            case SQLITE_INTEGER:
                return shown_value(value.integer);
            case SQLITE_FLOAT:
                return shown_value(value.real);
            case SQLITE_TEXT:
                return shown_value(std::string(bytes));
            default:
                return shown_value(db::Blob{std::string(bytes)});
        }
    }
};

class Tally {
  public:
    explicit Tally(std::int64_t rows) : counts_(static_cast<std::size_t>(rows)) {}

    // Each value is looked at, and then counted. Between the two comes the look at those of the other columns, while
    // the processor fetches the counts of all.
    void look(const Look& value) {
        value_ = value;
        hash_ = value.hash();
        counts_.fetch(hash_);
    }
    void count() {
        if (value_.type == SQLITE_NULL) {
            ++nulls_;
            return;
        }
        const auto count = counts_.add(hash_);
        if (count == 1) widen(value_);
        if (frequent_.size() < kFrequent || count >= frequent_.back().count) rank(value_, hash_, count);
    }

    Json figures() const {
        Json frequent = Json::array();
        for (const auto& kept : frequent_) frequent.push_back(Json::array({kept.shown(), kept.count}));
        return {{"nulls", nulls_},
                {"distinct", counts_.distinct()},
                {"min", least_ ? least_->shown() : Json()},
                {"max", greatest_ ? greatest_->shown() : Json()},
                {"frequent", std::move(frequent)}};
    }

  private:
    void widen(const Look& value) {
        if (!least_ || value < least_->look()) least_.emplace(value, 0, 0);
        if (!greatest_ || greatest_->look() < value) greatest_.emplace(value, 0, 0);
    }

    // Whoever is among the most frequent at the end was found to be so when it last came.
    void rank(const Look& value, std::uint64_t hash, std::uint32_t count) {
        const auto precedes = [&](const Kept& other) {
            return count > other.count || (count == other.count && value < other.look());
        };
        auto place = std::ranges::find(frequent_, hash, &Kept::hash);
        if (place != frequent_.end()) {
            place->count = count;
        } else if (frequent_.size() < kFrequent) {
            place = frequent_.insert(place, Kept(value, hash, count));
        } else if (precedes(frequent_.back())) {
            *--place = Kept(value, hash, count);
        } else {
            return;
        }
        for (; place != frequent_.begin() && precedes(*std::prev(place)); --place)
            std::iter_swap(place, std::prev(place));
    }

    Look value_;
    std::uint64_t hash_ = 0;
    std::int64_t nulls_ = 0;
    Counts counts_;
    std::optional<Kept> least_, greatest_;
    std::vector<Kept> frequent_;  // the most frequent comes first
};

}  // namespace

std::vector<Json> tally_columns(db::Statement& rows, std::int64_t expected, const Affordable& affordable) try {
    constexpr std::int64_t kRowsBetween = 4096;
    std::vector<Tally> tallies(static_cast<std::size_t>(rows.columns()), Tally(expected));
    for (std::int64_t taken = 0; !tallies.empty() && rows.step();) {
        for (std::size_t i = 0; i < tallies.size(); ++i) tallies[i].look(look_at(rows, static_cast<int>(i)));
        for (auto& tally : tallies) tally.count();
        if (++taken % kRowsBetween != 0) continue;
        const auto kept = affordable(tallies.size(), taken);
        while (tallies.size() > kept) tallies.pop_back();
    }
    std::vector<Json> figures;
    for (const auto& tally : tallies) figures.push_back(tally.figures());
    return figures;
} catch (const std::bad_alloc&) {
    throw db::Error(sqlite3_errstr(SQLITE_NOMEM), SQLITE_NOMEM);
}

}  // namespace tavro
