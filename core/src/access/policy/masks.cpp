#include "policy/masks.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "base/ascii.h"
#include "base/numbers.h"
#include "base/text.h"
#include "db/connection.h"
#include "db/sql.h"
#include "store/sql_functions.h"

namespace tavro {

namespace {

constexpr std::string_view kEllipsis = "…";
constexpr std::int64_t kMin = std::numeric_limits<std::int64_t>::min();
constexpr std::int64_t kMax = std::numeric_limits<std::int64_t>::max();

// Whether an integer of SQL can hold the number's whole part.
bool is_whole_range(double number) { return number >= -0x1p63 && number < 0x1p63; }

db::Value first_name(std::string_view text, std::int64_t) {
    const auto word = first_word(text);
    if (word.empty()) return nullptr;
    return std::string(word);
}

bool is_one_word(std::string_view text, std::int64_t) { return first_word(text).size() == text.size(); }

db::Value initial(std::string_view text, std::int64_t) {
    const auto first = first_chars(trim(text), 1);
    if (first.empty()) return nullptr;
    return upper(first) + '.';
}

// One letter can become up to three in upper case (ß gives SS).
bool is_initial(std::string_view text, std::int64_t) {
    if (!text.ends_with('.')) return false;
    const auto letters = text.substr(0, text.size() - 1);
    const auto count = char_count(letters);
    return count == 1 || (count > 1 && count <= 3 && upper(letters) == letters);
}

db::Value email_prefix(std::string_view text, std::int64_t n) {
    const auto local = text.substr(0, text.find('@'));
    return fmt::format("{}@{}", first_chars(local, std::clamp<std::int64_t>(n, 1, 10)), kEllipsis);
}

bool is_email_prefix(std::string_view text, std::int64_t n) {
    return text.ends_with("@…") && text.find('@') == text.rfind('@') &&
           char_count(text) <= static_cast<std::size_t>(n) + 2;
}

db::Value last_digits(std::string_view text, std::int64_t n) {
    std::string digits;
    std::ranges::copy_if(text, std::back_inserter(digits), is_digit);
    if (digits.empty()) return nullptr;
    const auto kept = std::min<std::size_t>(digits.size(), std::clamp<std::int64_t>(n, 1, 4));
    return std::string(kEllipsis) + digits.substr(digits.size() - kept);
}

bool are_last_digits(std::string_view text, std::int64_t n) {
    if (!text.starts_with(kEllipsis)) return false;
    const auto digits = text.substr(kEllipsis.size());
    return digits.size() <= static_cast<std::size_t>(n) && std::ranges::all_of(digits, is_digit);
}

bool is_year(std::string_view text, std::int64_t) { return text.size() == 4 && std::ranges::all_of(text, is_digit); }

db::Value year(std::string_view text, std::int64_t n) {
    const auto first = first_chars(trim(text), 4);
    if (!is_year(first, n)) return nullptr;
    return std::string(first);
}

db::Value bucket(std::string_view text, std::int64_t n) {
    const auto step = std::max<std::int64_t>(n, 1);
    auto whole = parse_integer(trim(text));
    if (!whole) {
        const auto number = read_lone_number(text);
        if (!number) return nullptr;
        if (!is_whole_range(*number)) {
            const auto width = static_cast<double>(step);
            return width * std::floor(*number / width);
        }

        whole = static_cast<std::int64_t>(std::floor(*number));
    }
    const auto above = *whole % step + (*whole % step < 0 ? step : 0);
    // The lowest numbers have no multiple below them.
    return *whole < kMin + above ? kMin - kMin % step : *whole - above;
}

// A number beyond those that are counted exactly has no digits that a bucket would hide.
bool is_bucket(std::string_view text, std::int64_t n) {
    if (const auto whole = parse_integer(text)) return n != 0 && *whole % n == 0;
    const auto number = parse_number(text);
    return number && !is_whole_range(*number);
}

db::Value nothing(std::string_view, std::int64_t) { return nullptr; }
bool never(std::string_view, std::int64_t) { return false; }

constexpr std::array kBuiltinMasks = {
    BuiltinMask{"first_name_only", 0, 0, 0, "the first word of the value (up to the first space)", "Maria Keller",
                first_name, is_one_word},
    BuiltinMask{"initial", 0, 0, 0, "the first letter and a dot (\"Martin\" -> \"M.\")", "Martin", initial, is_initial},
    BuiltinMask{"email_prefix", 1, 1, 10,
                "the first n characters (1 to 10) of the part before the @, then \"@…\"; never the domain",
                "maria.keller@example.com", email_prefix, is_email_prefix},
    BuiltinMask{"phone_last", 1, 1, 4, "the last n digits (1 to 4) after an ellipsis; never the others",
                "+49 30 1234567", last_digits, are_last_digits},
    BuiltinMask{"year_only", 0, 0, 0, "the four-digit year of a date, nothing else", "2026-03-04", year, is_year},
    BuiltinMask{"bucket", 1, 1, kMax, "a number rounded down to a multiple of n (n >= 1)", "1234", bucket, is_bucket},
    BuiltinMask{"redact_known", 0, 0, 0, "stub: NULL until the identity vault exists", "Maria", nothing, never},
    BuiltinMask{"pseudonym", 0, 0, 0, "stub: NULL until the identity vault exists", "Maria", nothing, never},
};

std::int64_t first_argument(const Mask& mask) { return mask.arguments.empty() ? 0 : mask.arguments.front(); }

void run_mask(const BuiltinMask& mask, db::Call& call) {
    const int type = call.type(0);
    if (type == SQLITE_NULL || type == SQLITE_BLOB) return call.result(nullptr);
    const std::int64_t n = call.count() > 1 && call.type(1) == SQLITE_INTEGER ? call.integer(1) : 0;
    if (type == SQLITE_FLOAT) return call.result(mask.apply(number_text(call.real(0)), n));
    call.result(mask.apply(call.text(0), n));
}

}  // namespace

std::span<const BuiltinMask> builtin_masks() { return kBuiltinMasks; }

const BuiltinMask* find_builtin_mask(std::string_view name) {
    const auto* mask = std::ranges::find(kBuiltinMasks, name, &BuiltinMask::name);
    return mask == kBuiltinMasks.end() ? nullptr : mask;
}

db::Value builtin_mask_apply(const Mask& mask, const db::Value& value) {
    const auto* builtin = find_builtin_mask(mask.name);
    const auto text = db::text_of(value);
    if (!builtin || !text) return nullptr;
    return builtin->apply(*text, first_argument(mask));
}

bool mask_output_fits(const Mask& mask, const db::Value& value) {
    if (std::holds_alternative<std::nullptr_t>(value)) return true;
    const auto text = db::text_of(value);
    if (!text) return false;
    if (const auto* builtin = find_builtin_mask(mask.name))
        return builtin->fits(*text, std::max<std::int64_t>(first_argument(mask), 0));
    const bool is_script = mask.name.find('.') != std::string::npos || mask.name.starts_with("x_");
    return is_script && char_count(*text) <= kMostTransformCharacters;
}

std::string describe_mask(const Mask& mask) {
    if (mask.arguments.empty()) return fmt::format("mask({})", mask.name);
    return fmt::format("mask({}({}))", mask.name, fmt::join(mask.arguments, ","));
}

std::string mask_function_name(std::string_view mask) {
    if (mask.find('.') == mask.npos) return fmt::format("tavro_mask_{}", mask);
    return fmt::format("tavro_mask_x_{}", replace_all(mask, ".", "__"));
}

std::string mask_call(const Mask& mask, std::string_view expression) {
    std::string call = fmt::format("{}({}", sql::ident(mask_function_name(mask.name)), expression);
    for (const auto argument : mask.arguments) call += fmt::format(", {}", argument);
    return call + ')';
}

const PackMask* ScriptMasks::find(std::string_view name) const {
    const auto mask = std::ranges::find(packs, name, &PackMask::name);
    return mask == packs.end() ? nullptr : &*mask;
}

const ScriptMasks& script_masks(const Store& store) {
    static const ScriptMasks none;
    return store.script_masks() ? *store.script_masks() : none;
}

void install_policy_functions(Store& store, db::Connection& db, const std::string& email) {
    for (const auto& mask : kBuiltinMasks)
        db.define(mask_function_name(mask.name), static_cast<int>(mask.arguments) + 1, db::Purity::deterministic,
                  [&mask](db::Call& call) { run_mask(mask, call); });
    register_person_email(db, email);
    if (const auto& scripts = script_masks(store); scripts.install) scripts.install(store, db);
}

Reader reader_with_policy_functions(Store& store, const std::string& email) {
    auto name = "policy functions for " + email;
    if (auto equipped = Reader::find_equipped(store, name)) return std::move(*equipped);
    auto reader = store_reader(store);
    reader.spent();
    install_policy_functions(store, *reader, email);
    reader.equipped(std::move(name), {});
    return reader;
}

}  // namespace tavro
