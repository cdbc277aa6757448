#include "store/sql_functions.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstring>

#include "base/crypto.h"
#include "base/numbers.h"
#include "base/phone_numbers.h"
#include "base/text.h"
#include "base/time.h"
#include "db/memory.h"

namespace tavro {

namespace {

using db::Aggregate;
using db::Call;
using db::Purity;

using Numbers = std::vector<double, db::Allocator<double>>;

// An argument as a finite number.
std::optional<double> number_argument(const Call& call, int i) {
    switch (call.type(i)) {
        case SQLITE_INTEGER:
            return static_cast<double>(call.integer(i));
        case SQLITE_FLOAT:
            return std::isfinite(call.real(i)) ? std::optional(call.real(i)) : std::nullopt;
        case SQLITE_TEXT:
            return read_lone_number(call.text(i));
        default:
            return std::nullopt;
    }
}

// The value at a share from 0 to 1 of the sorted values, interpolated between its two neighbours.
std::optional<double> quantile(Numbers& values, double share) {
    if (values.empty()) return std::nullopt;
    const double position = share * static_cast<double>(values.size() - 1);
    const auto low = values.begin() + static_cast<std::ptrdiff_t>(position);
    std::nth_element(values.begin(), low, values.end());
    const double rest = position - std::floor(position);
    if (rest == 0) return *low;
    return *low + rest * (*std::min_element(low + 1, values.end()) - *low);
}

// `median(x)` and `percentile(x, p)`.
class Quantile : public Aggregate {
  public:
    void step(Call& row) override {
        if (row.count() == 2) {
            const auto percentage = number_argument(row, 1);
            if (!percentage || *percentage < 0 || *percentage > 100)
                throw Error("percentile(x, p): p must be a number from 0 to 100");
            share_ = *percentage / 100;
        }
        if (const auto x = number_argument(row, 0)) values_.push_back(*x);
    }
    void finish(Call& result) override { result.result(quantile(values_, share_)); }

  private:
    Numbers values_;
    double share_ = 0.5;
};

struct Spread {
    const char* name;
    double freedom;  // 1 for a sample, 0 for the whole population
    bool root;
};

constexpr std::array<Spread, 4> kSpreads = {{
    {"stddev", 1, true},
    {"stddev_pop", 0, true},
    {"variance", 1, false},
    {"variance_pop", 0, false},
}};

// Welford's method: exact enough also where the values are large and close together.
class Deviation : public Aggregate {
  public:
    explicit Deviation(const Spread& spread) : spread_(spread) {}

    void step(Call& row) override {
        const auto x = number_argument(row, 0);
        if (!x) return;
        count_ += 1;
        const double delta = *x - mean_;
        mean_ += delta / count_;
        squares_ += delta * (*x - mean_);
    }
    void finish(Call& result) override {
        const double divisor = count_ - spread_.freedom;
        if (divisor <= 0) return result.result(nullptr);
        const double variance = squares_ / divisor;
        result.result(spread_.root ? std::sqrt(variance) : variance);
    }

  private:
    Spread spread_;
    double count_ = 0, mean_ = 0, squares_ = 0;
};

// A date and time as databases and web services write it. The time is the one on the clock, whatever its zone's offset.
std::optional<DateTime> read_timestamp(std::string_view text) {
    static constexpr std::array kPatterns = {"%Y-%m-%d %H:%M:%S%.f", "%Y-%m-%dT%H:%M:%S%.f", "%Y-%m-%d %H:%M",
                                             "%Y-%m-%dT%H:%M", "%Y-%m-%d"};
    static constexpr std::string_view kShortestDate = "2024-1-1";
    text = trim(text);
    while (text.ends_with('Z')) text.remove_suffix(1);
    text = trim(text.substr(0, text.find_first_of("+-", kShortestDate.size())));
    for (const auto* pattern : kPatterns)
        if (const auto time = parse_date_time(text, pattern)) return time;
    return std::nullopt;
}

struct TimeUnit {
    std::string_view name;
    std::string (*start)(const DateTime&);
};

constexpr TimeUnit kTimeUnits[] = {
    {"year", [](const DateTime& time) { return date_text(time.date.year() / std::chrono::January / 1); }},
    {"quarter",
     [](const DateTime& time) {
         const unsigned month = static_cast<unsigned>(time.date.month());
         return date_text(time.date.year() / std::chrono::month(month - (month - 1) % 3) / 1);
     }},
    {"month", [](const DateTime& time) { return date_text(time.date.year() / time.date.month() / 1); }},
    {"week",
     [](const DateTime& time) {
         const std::chrono::sys_days day = time.date;
         return date_text(day - (std::chrono::weekday(day) - std::chrono::Monday));
     }},
    {"day", [](const DateTime& time) { return date_text(time.date); }},
    {"hour", [](const DateTime& time) { return fmt::format("{} {:02}:00:00", date_text(time.date), time.hour); }},
};

void date_trunc(Call& call) {
    if (call.type(0) != SQLITE_TEXT || call.type(1) != SQLITE_TEXT) return call.result(nullptr);
    if (!valid_utf8(call.text(0)) || !valid_utf8(call.text(1))) return call.result(nullptr);
    const auto unit = std::ranges::find(kTimeUnits, lower(trim(call.text(0))), &TimeUnit::name);
    if (unit == std::end(kTimeUnits)) {
        std::vector<std::string> names;
        for (const auto& known : kTimeUnits) names.emplace_back(known.name);
        throw Error(fmt::format("date_trunc: unit '{}' unknown ({})", call.text(0), join(names, ", ")));
    }
    const auto time = read_timestamp(call.text(1));
    if (!time) return call.result(nullptr);
    call.result(unit->start(*time));
}

// ICU needs quadratic time to order many accents on one letter, so the text is read in pieces.
std::string in_plain_letters(const Call& call, std::string_view text) {
    constexpr std::size_t kPieceCharacters = 256;
    std::string plain;
    while (!text.empty()) {
        const auto piece = first_chars(text, kPieceCharacters);
        plain += plain_letters(piece);
        text.remove_prefix(piece.size());
        if (!text.empty()) call.check_progress();
    }
    return plain;
}

void norm(Call& call) {
    const auto text = text_argument(call, 0);
    if (!text) return call.result(nullptr);
    const std::string plain = lower(fold_space(in_plain_letters(call, *text)));
    if (plain.empty()) return call.result(nullptr);
    call.result(plain);
}

void to_num(Call& call) {
    if (call.type(0) == SQLITE_INTEGER) return call.result(call.integer(0));
    if (call.type(0) == SQLITE_FLOAT) return call.result(call.real(0));
    const auto text = text_argument(call, 0);
    if (!text || is_blank(*text)) return call.result(nullptr);
    const std::string mark = text_argument(call, 1).value_or("");
    const auto digits = plain_number(without_unit(*text).number, mark.empty() ? ',' : mark[0]).value_or("");
    if (const auto whole = parse_integer(digits)) return call.result(*whole);
    const auto number = parse_number(digits);
    // A double would round a whole number that 64 bits do not hold.
    const bool is_whole = digits.find_first_not_of("-0123456789") == digits.npos;
    if (!number || is_whole) return call.result(*text);
    constexpr double kEnd = 9223372036854775808.0;  // 2^63, from where on SQLite has no integers
    const bool has_fraction = digits.find('.') != digits.npos || *number != std::trunc(*number);
    if (has_fraction || *number >= kEnd || *number < -kEnd) return call.result(*number);
    call.result(static_cast<std::int64_t>(*number));
}

void to_date(Call& call) {
    const auto text = text_argument(call, 0);
    if (!text || is_blank(*text)) return call.result(nullptr);
    const auto trimmed = trim(*text);
    const auto time = parse_date_time(trimmed, text_argument(call, 1).value_or("%Y-%m-%d"));
    call.result(time ? date_text(time->date) : std::string(trimmed));
}

void phone_norm(Call& call) {
    const auto text = text_argument(call, 0);
    call.result(text ? international_phone_number(*text, text_argument(call, 1).value_or("33")) : std::nullopt);
}

// One "@", no white space, and behind the "@" a dot with something on both sides.
bool is_email(std::string_view text) {
    const auto at = text.find('@');
    if (at == 0 || at == text.npos || text.find('@', at + 1) != text.npos) return false;
    if (remove_space(text).size() != text.size()) return false;
    const auto dot = text.find('.', at + 2);
    return dot != text.npos && dot + 1 < text.size();
}

void email_norm(Call& call) {
    const auto text = text_argument(call, 0);
    if (!text) return call.result(nullptr);
    const std::string email = lower(trim(*text));
    if (!is_email(email)) return call.result(nullptr);
    call.result(email);
}

// Lets the server compare a whole text with what a caller reads of it, although a guarded read cuts long cells.
void tavro_sha256(Call& call) {
    if (call.type(0) != SQLITE_TEXT) return call.result(nullptr);
    call.check_progress();
    call.result(hex(sha256(call.text(0))));
}

struct Function {
    const char* name;
    int arguments;
    Purity purity;
    void (*body)(Call&);
};

constexpr std::array<Function, 10> kFunctions = {{
    {"date_trunc", 2, Purity::deterministic, date_trunc},
    {"norm", 1, Purity::deterministic, norm},
    {"to_num", 1, Purity::deterministic, to_num},
    {"to_date", 1, Purity::deterministic, to_date},
    {"phone_norm", 1, Purity::deterministic, phone_norm},
    {"to_num", 2, Purity::deterministic, to_num},
    {"to_date", 2, Purity::deterministic, to_date},
    {"phone_norm", 2, Purity::deterministic, phone_norm},
    {"email_norm", 1, Purity::deterministic, email_norm},
    {"tavro_sha256", 1, Purity::deterministic, tavro_sha256},
}};

}  // namespace

std::optional<std::string> text_argument(const Call& call, int i) {
    if (i >= call.count()) return std::nullopt;
    switch (call.type(i)) {
        case SQLITE_INTEGER:
            return db::text_of(call.integer(i));
        case SQLITE_FLOAT:
            return db::text_of(call.real(i));
        case SQLITE_TEXT:
            return clean_utf8(call.text(i));
        default:
            return std::nullopt;
    }
}

void CurrentWrite::begin(std::string_view actor) {
    // A count would tell people of the writes that they do not see. A double holds a number of this size.
    constexpr std::uint64_t kNumbers = std::uint64_t{1} << 53;
    std::uint64_t drawn = 0;
    std::memcpy(&drawn, random_bytes(sizeof drawn).data(), sizeof drawn);
    std::lock_guard lock(mutex_);
    actor_ = actor;
    number_ = static_cast<std::int64_t>(drawn % kNumbers);
}

void CurrentWrite::end() {
    std::lock_guard lock(mutex_);
    actor_ = "system";
    number_.reset();
}

std::string CurrentWrite::actor() const {
    std::lock_guard lock(mutex_);
    return actor_;
}

std::optional<std::int64_t> CurrentWrite::number() const {
    std::lock_guard lock(mutex_);
    return number_;
}

void register_sql_functions(db::Connection& db, std::shared_ptr<const CurrentWrite> write) {
    db.define_aggregate("median", 1, [] { return std::make_unique<Quantile>(); });
    db.define_aggregate("percentile", 2, [] { return std::make_unique<Quantile>(); });
    for (const auto& spread : kSpreads)
        db.define_aggregate(spread.name, 1, [&spread] { return std::make_unique<Deviation>(spread); });
    for (const auto& function : kFunctions)
        db.define(function.name, function.arguments, function.purity, function.body);
    db.define("tavro_actor", 0, Purity::changing, [write](Call& call) { call.result(write->actor()); });
    // The triggers of every workspace know the number by this name.
    db.define("tavro_import", 0, Purity::changing, [write](Call& call) { call.result(write->number()); });
}

void register_person_email(db::Connection& db, std::string email) {
    db.define("tavro_person_email", 0, Purity::deterministic,
              [email = std::move(email)](Call& call) { call.result(email); });
}

}  // namespace tavro
