#include "base/encodings.h"

#include <fmt/format.h>
#include <unicode/uchar.h>
#include <unicode/ucsdet.h>
#include <unicode/ulocdata.h>
#include <unicode/uniset.h>
#include <unicode/unistr.h>
#include <unicode/uscript.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <set>

#include "base/ascii.h"
#include "base/charsets.h"
#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kMostJudgedBytes = 8 * 1024;
constexpr std::size_t kMostWords = 20'000;
constexpr std::size_t kShownCharacters = 200;
// An encoding that is less likely than the best one by this many bits is out of the question.
constexpr double kCertainBits = 6;

// An encoding in which programs write files, the languages that are written in it, and how much rarer it is than the
// usual ones, in bits. Of those that fit equally well, the first one is taken.
struct Encoding {
    const char* name;
    std::string_view languages;
    double rarity;
};

constexpr std::string_view kWestern = "en de fr es pt it nl da nb sv fi is ca";
constexpr std::string_view kCentral = "pl cs sk hu sl hr ro";
constexpr std::string_view kCyrillic = "ru uk bg sr mk be";

constexpr std::array kEncodings = {
    Encoding{"latin-1", kWestern, 0},
    Encoding{"windows-1250", kCentral, 1},
    Encoding{"windows-1251", kCyrillic, 0},
    Encoding{"windows-1253", "el", 0},
    Encoding{"windows-1254", "tr", 0},
    Encoding{"windows-1257", "lt lv et", 1},
    Encoding{"gb18030", "zh", 0},
    Encoding{"big5", "zh_Hant", 0},
    Encoding{"shift_jis", "ja", 0},
    Encoding{"euc-kr", "ko", 0},
    Encoding{"iso-8859-2", kCentral, 3},
    Encoding{"iso-8859-15", kWestern, 1},
    Encoding{"iso-8859-7", "el", 1},
    Encoding{"iso-8859-5", kCyrillic, 3},
    Encoding{"ibm850", kWestern, 2},
    Encoding{"ibm852", kCentral, 2},
    Encoding{"ibm857", "tr", 2},
    Encoding{"ibm866", "ru uk bg be", 2},
    Encoding{"ibm737", "el", 2},
    Encoding{"macintosh", kWestern, 3},
    Encoding{"koi8-r", "ru", 3},
    Encoding{"koi8-u", "uk", 3},
    Encoding{"euc-jp", "ja", 3},
    Encoding{"windows-1255", "he", 2},
    Encoding{"windows-1256", "ar fa", 2},
    Encoding{"windows-874", "th", 2},
};

// The letters beyond ASCII with which a language is written, and those that it knows from names and foreign words.
struct Alphabet {
    icu::UnicodeSet usual, foreign;
    double bits;  // how unlikely each usual letter is
};

Alphabet alphabet_of(const std::string& language) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<ULocaleData, decltype(&ulocdata_close)> data(ulocdata_open(language.c_str(), &status),
                                                                       &ulocdata_close);
    Alphabet alphabet;
    ulocdata_getExemplarSet(data.get(), alphabet.usual.toUSet(), 0, ULOCDATA_ES_STANDARD, &status);
    ulocdata_getExemplarSet(data.get(), alphabet.foreign.toUSet(), 0, ULOCDATA_ES_AUXILIARY, &status);
    if (U_FAILURE(status)) throw Error(fmt::format("the system's ICU lacks the letters of '{}'", language));
    alphabet.usual.removeAllStrings().remove(0, 0x7F);
    constexpr int kMostCommon = 2000;  // of the 11,172 syllables of Korean, for one
    alphabet.bits = std::log2(std::clamp(alphabet.usual.size(), 2, kMostCommon));
    alphabet.usual.closeOver(USET_ADD_CASE_MAPPINGS);
    alphabet.foreign.closeOver(USET_ADD_CASE_MAPPINGS);
    return alphabet;
}

bool is_beyond_ascii(char c) { return static_cast<unsigned char>(c) >= 0x80; }

// The different words that hold more than ASCII, one on each line, with a digit that stands beside them. No encoding
// writes a part of a letter with a byte below 0x40, but for rare ones of GB18030.
std::string telling_words(std::string_view bytes) {
    const auto in_word = [](char c) { return static_cast<unsigned char>(c) >= 0x40; };
    std::set<std::string_view> seen;
    std::string words;
    const char* at = bytes.begin();
    for (std::size_t looked_at = 0; looked_at < kMostWords && words.size() < kMostJudgedBytes; ++looked_at) {
        at = std::find_if(at, bytes.end(), is_beyond_ascii);
        if (at == bytes.end()) break;
        const char* start = at;
        while (start != bytes.begin() && in_word(start[-1])) --start;
        at = std::find_if_not(at, bytes.end(), in_word);
        if (start != bytes.begin() && is_digit(start[-1])) --start;
        const std::string_view word(start, at != bytes.end() && is_digit(*at) ? at + 1 : at);
        if (word.size() < kMostJudgedBytes && seen.insert(word).second) words.append(word).append("\n");
    }
    return words;
}

bool is_letter(UChar32 c) { return (U_GET_GC_MASK(c) & (U_GC_L_MASK | U_GC_M_MASK)) != 0; }

// Banks in Japan write names in these letters, which ICU counts to no alphabet.
bool is_narrow_kana(UChar32 c) { return c >= 0xFF66 && c <= 0xFF9F; }

bool is_latin(UChar32 c) {
    UErrorCode status = U_ZERO_ERROR;
    return uscript_getScript(c, &status) == USCRIPT_LATIN;
}

double oddness_of_sign(UChar32 before, UChar32 c, UChar32 after) {
    constexpr UChar32 kApostrophe = 0x2019;
    constexpr std::uint32_t kUsual = U_GC_SC_MASK | U_GC_P_MASK | U_GC_Z_MASK | U_GC_NO_MASK;
    constexpr UChar32 kDegree = 0xB0, kAnyCurrency = 0xA4, kFirstNarrow = 0xFF61, kLastNarrow = 0xFF65;
    const bool usual = c == kDegree ||
                       ((U_GET_GC_MASK(c) & kUsual) != 0 && c != kAnyCurrency && (c < kFirstNarrow || c > kLastNarrow));
    const bool inside_word = c != kApostrophe && is_letter(before) && is_letter(after);
    const bool in_row = before >= 0x80 && !is_letter(before);
    // "m³" is a unit, and "z³" the Polish zł.
    const bool odd_power = u_charType(c) == U_OTHER_NUMBER && is_letter(before) && before != 'm';
    return 5 + (usual ? 0 : 5) + (inside_word || in_row || odd_power ? 5 : 0);
}

// Of the letters in Greek and Cyrillic texts, two thirds are among these. One alphabet read as the other has other
// ones.
double rarity_of_letter(UChar32 c) {
    constexpr std::u16string_view kFrequent = u"αάεέηήιίοόκνρστаеиоурнтсвл";
    constexpr UChar32 kFirst = 0x370, kLast = 0x52F;
    if (c < kFirst || c > kLast) return 0;
    return kFrequent.find(static_cast<char16_t>(u_tolower(c))) != kFrequent.npos ? -1 : 1;
}

// How unlikely a letter is beside its neighbours: one alone, one of another script, a capital within a word.
double oddness_of_letter(UChar32 before, UChar32 c, UChar32 after) {
    const bool follows = is_letter(before), goes_on = is_letter(after);
    double odd = rarity_of_letter(c) + (follows || goes_on ? 0 : 3);
    for (const auto neighbour : {before, after})
        if (neighbour >= '0' && neighbour <= '9') odd += 5;
    if (is_latin(c)) {
        if (follows && before >= 0x80 && goes_on && after >= 0x80) odd += 4;
    } else {
        odd += (follows && before < 0x80 ? 5 : 0) + (goes_on && after < 0x80 ? 5 : 0);
    }
    if (u_isULowercase(before) && u_isUUppercase(c)) odd += 5;
    if (u_isULowercase(c) && u_isUUppercase(after)) odd += 5;
    if (follows && u_isUUppercase(c) && u_isULowercase(after)) odd += 5;
    return odd;
}

// How unlikely a character is beside its neighbours, in bits, whatever the language.
double oddness(UChar32 before, UChar32 c, UChar32 after) {
    if (c == 0xFFFD || u_iscntrl(c)) return 20;
    if (c < 0x80) return 4;
    if (!is_letter(c)) return oddness_of_sign(before, c, after);
    return oddness_of_letter(before, c, after) + (is_narrow_kana(c) ? 6 : 0);
}

// The languages that the text may have by its frequent groups of letters, most of them ASCII, and how much speaks for
// each, in bits. In a short text that is little.
std::map<std::string, double> likely_languages(std::string_view bytes) {
    bytes = bytes.substr(0, kMostJudgedBytes);
    constexpr double kBitsForCertainty = 5;
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<UCharsetDetector, decltype(&ucsdet_close)> detector(ucsdet_open(&status), &ucsdet_close);
    ucsdet_setText(detector.get(), bytes.data(), static_cast<std::int32_t>(bytes.size()), &status);
    std::int32_t count = 0;
    const auto* matches = ucsdet_detectAll(detector.get(), &count, &status);
    std::map<std::string, double> languages;
    for (std::int32_t i = 0; i < count; ++i) {
        auto& bits = languages[ucsdet_getLanguage(matches[i], &status)];
        bits = std::max(bits, ucsdet_getConfidence(matches[i], &status) * kBitsForCertainty / 100);
    }
    if (U_FAILURE(status)) throw Error("the system's ICU cannot tell languages apart");
    return languages;
}

// Weighs encodings by how likely the words are that they make of the bytes, in bits.
class Judge {
  public:
    explicit Judge(std::map<std::string, double> languages) : languages_(std::move(languages)) {}

    double weigh(const Encoding& encoding, const std::string& words) {
        const auto text = icu::UnicodeString::fromUTF8(words);
        std::map<UChar32, int> letters;
        double odd = encoding.rarity;
        UChar32 before = '\n';
        for (int at = 0; at < text.length(); at = text.moveIndex32(at, 1)) {
            const auto c = text.char32At(at);
            if (c != '\n') odd += oddness(before, c, text.char32At(text.moveIndex32(at, 1)));
            if (c >= 0x80 && is_letter(c) && !is_narrow_kana(c)) ++letters[c];
            before = c;
        }
        return best_language(encoding, letters) - odd;
    }

  private:
    double best_language(const Encoding& encoding, const std::map<UChar32, int>& letters) {
        double best = -std::numeric_limits<double>::infinity();
        for (const auto& language : split(encoding.languages, ' ')) {
            if (!alphabets_.contains(language)) alphabets_.emplace(language, alphabet_of(language));
            const auto& [usual, foreign, bits] = alphabets_.at(language);
            double likely = languages_.contains(language) ? languages_.at(language) : 0;
            for (const auto& [letter, count] : letters)
                likely -= count * (bits + (usual.contains(letter) ? 0 : foreign.contains(letter) ? 4 : 10));
            best = std::max(best, likely);
        }
        return best;
    }

    const std::map<std::string, double> languages_;
    std::map<std::string, Alphabet> alphabets_ = {};
};

struct Candidate {
    const char* encoding;
    std::string words;  // as this encoding reads them
    double bits;        // how likely they are
};

// The first line that two encodings read differently, as each of them does.
std::vector<DecodedText::Reading> readings_of(std::string_view bytes, std::string_view words,
                                              const std::vector<Candidate>& candidates) {
    if (candidates.size() < 2) return {};
    const auto first = split(candidates[0].words, '\n'), second = split(candidates[1].words, '\n');
    const auto differs = static_cast<std::size_t>(std::ranges::mismatch(first, second).in1 - first.begin());
    const auto raw = split(words, '\n');
    const auto at = bytes.find(raw[std::min(differs, raw.size() - 1)]);
    const auto start = bytes.find_last_of("\r\n", at) + 1;
    const std::string line(bytes.substr(start, bytes.find_first_of("\r\n", at) - start));

    std::vector<DecodedText::Reading> readings;
    for (const auto& candidate : candidates) {
        auto text = abridged(text_in_charset(line, candidate.encoding), kShownCharacters);
        if (std::ranges::find(readings, text, &DecodedText::Reading::line) == readings.end())
            readings.push_back({candidate.encoding, std::move(text)});
    }
    return readings;
}

DecodedText text_by_contents(std::string bytes, std::string_view earlier) {
    const auto words = telling_words(bytes);
    Judge judge(likely_languages(bytes));
    std::vector<Candidate> candidates;
    for (const auto& encoding : kEncodings) {
        auto text = text_in_charset(words, encoding.name);
        const auto bits = judge.weigh(encoding, text);
        const auto same = std::ranges::find(candidates, text, &Candidate::words);
        if (same == candidates.end()) {
            candidates.push_back({encoding.name, std::move(text), bits});
        } else {
            same->bits = std::max(same->bits, bits);
        }
    }
    std::ranges::stable_sort(candidates, std::greater(), &Candidate::bits);
    const auto least = candidates[0].bits - kCertainBits;
    std::erase_if(candidates, [&](const Candidate& candidate) { return candidate.bits < least; });
    const auto known = earlier.empty() ? std::string() : text_in_charset(words, earlier);
    if (!earlier.empty() && std::ranges::find(candidates, known, &Candidate::words) != candidates.end())
        return {text_in_charset(std::move(bytes), earlier), std::string(earlier)};
    auto readings = readings_of(bytes, words, candidates);
    return {text_in_charset(std::move(bytes), candidates[0].encoding), candidates[0].encoding, std::move(readings)};
}

// "SPÓŁKA" in Windows-1250 is valid UTF-8 by chance. Then each word holds a small letter of another script
// between capitals.
bool is_utf8_by_chance(std::string_view bytes) {
    constexpr UChar32 kEndOfLatin = 0x250;
    const auto is_capital = [](UChar32 c) { return c >= 'A' && c <= 'Z'; };
    const auto words = split(telling_words(bytes), '\n');
    return words.size() > 1 && std::all_of(words.begin(), words.end() - 1, [&](const std::string& word) {
               const auto text = icu::UnicodeString::fromUTF8(word);
               for (int at = 1; at + 1 < text.length(); ++at)
                   if (text[at] >= kEndOfLatin && u_isULowercase(text[at]) && is_capital(text[at - 1]) &&
                       is_capital(text[at + 1]))
                       return true;
               return false;
           });
}

// The byte order of UTF-16 without a mark: every ASCII character has a zero byte on the same side. Empty for anything
// else.
std::string_view utf16_without_mark(std::string_view bytes) {
    std::array<std::size_t, 2> zeros = {};
    for (std::size_t at = 0; (at = bytes.find('\0', at)) != bytes.npos; ++at) ++zeros[at % 2];
    if (zeros[1] > 10 * zeros[0]) return "utf-16le";
    return zeros[0] > 10 * zeros[1] ? "utf-16be" : "";
}

}  // namespace

DecodedText decode_text(std::string bytes, std::string_view encoding, std::string_view earlier) {
    constexpr std::string_view kMark = "\xEF\xBB\xBF";
    if (!encoding.empty() && !is_charset(encoding)) {
        throw Error(fmt::format(
            "encoding '{}' unknown: give a usual name, such as windows-1250, iso-8859-2, ibm852 or shift_jis",
            encoding));
    }
    if (bytes.starts_with(kMark)) bytes.erase(0, kMark.size());
    if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF"))
        return {text_in_charset(std::move(bytes), "utf-16"), "utf-16"};
    if (const auto order = utf16_without_mark(bytes); !order.empty())
        return {text_in_charset(std::move(bytes), order), "utf-16"};
    if (valid_utf8(bytes) && !is_utf8_by_chance(bytes)) return {std::move(bytes), "utf-8"};
    if (encoding.empty()) return text_by_contents(std::move(bytes), is_charset(earlier) ? earlier : "");
    return {text_in_charset(std::move(bytes), encoding), std::string(encoding)};
}

}  // namespace tavro
