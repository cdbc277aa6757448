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

Look look_at(const db::Statement& row) {
    switch (const int type = row.type(0)) {
        case SQLITE_INTEGER:
            return {type, static_cast<double>(row.integer(0)), row.integer(0)};
        case SQLITE_FLOAT:
            return look_at_real(row.real(0));
        case SQLITE_NULL:
            return {};
        default: {
            const auto* bytes = static_cast<const char*>(sqlite3_column_blob(row.handle(), 0));
            const auto size = static_cast<std::size_t>(sqlite3_column_bytes(row.handle(), 0));
            return {type, 0, 0, {bytes, size}};
        }
    }
}

// How often each hash came.
class Counts {
  public:
    // Gives how often the hash has come by now.
    std::uint32_t add(std::uint64_t hash) {
        if (distinct_ >= slots_.size() / 4 * 3) grow();
        auto& slot = slot_of(hash);
        if (slot.count == 0) ++distinct_;
        slot.hash = hash;
        return ++slot.count;
    }
    std::size_t distinct() const { return distinct_; }

  private:
    struct Slot {
        std::uint64_t hash;
        std::uint32_t count;  // 0 in a free slot
    };
    using Slots = std::vector<Slot, db::Allocator<Slot>>;

    // That of the hash, or the free one where it belongs.
    Slot& slot_of(std::uint64_t hash) {
        auto place = hash & (slots_.size() - 1);
        while (slots_[place].count != 0 && slots_[place].hash != hash) place = (place + 1) & (slots_.size() - 1);
        return slots_[place];
    }

    void grow() {
        const Slots old = std::exchange(slots_, Slots(std::max<std::size_t>(64, slots_.size() * 2)));
        for (const auto& slot : old)
            if (slot.count != 0) slot_of(slot.hash) = slot;
    }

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
    void add(const Look& value) {
        if (value.type == SQLITE_NULL) {
            ++nulls_;
            return;
        }
        const auto hash = value.hash();
        const auto count = counts_.add(hash);
        if (count == 1) widen(value);
        if (frequent_.size() < kFrequent || count >= frequent_.back().count) rank(value, hash, count);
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

    std::int64_t nulls_ = 0;
    Counts counts_;
    std::optional<Kept> least_, greatest_;
    std::vector<Kept> frequent_;  // the most frequent comes first
};

}  // namespace

Json tally_column(db::Statement& rows) try {
    Tally tally;
    while (rows.step()) tally.add(look_at(rows));
    return tally.figures();
} catch (const std::bad_alloc&) {
    throw db::Error(sqlite3_errstr(SQLITE_NOMEM), SQLITE_NOMEM);
}

}  // namespace tavro
