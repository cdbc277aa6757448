#include "base/charsets.h"

#include <fmt/format.h>
#include <unicode/ucnv.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

// An encoding under ICU's name for it; none for those that `text_of_bytes` reads.
struct Charset {
    const char* converter;
    std::string_view names;  // in small letters and digits
};

// The names of the WHATWG encoding standard, and what browsers take them for, with the usual ones of Python and
// Windows. ICU knows more, such as BOCU-1 and SCSU, in which it loops over some damaged texts for ever. So no other
// file hands it a name that comes from outside. (Charsets.WithoutAMeaningAreRefused)
constexpr Charset kCharsets[] = {
    {"", "unicode11utf8 unicode20utf8 utf8 utf8sig xunicode20utf8"},
    {"windows-1252",
     "ansix341968 ascii cp1252 cp819 csisolatin1 ibm819 iso88591 iso885911987 isoir100 l1 latin1 usascii windows1252 xcp1252"},
    {"iso-8859-2", "csisolatin2 iso88592 iso885921987 isoir101 l2 latin2"},
    {"iso-8859-3", "csisolatin3 iso88593 iso885931988 isoir109 l3 latin3"},
    {"iso-8859-4", "csisolatin4 iso88594 iso885941988 isoir110 l4 latin4"},
    {"iso-8859-5", "csisolatincyrillic cyrillic iso88595 iso885951988 isoir144"},
    {"iso-8859-6",
     "arabic asmo708 csiso88596e csiso88596i csisolatinarabic ecma114 iso88596 iso885961987 iso88596e iso88596i isoir127"},
    {"iso-8859-7", "csisolatingreek ecma118 elot928 greek greek8 iso88597 iso885971987 isoir126 suneugreek"},
    {"iso-8859-8",
     "csiso88598e csiso88598i csisolatinhebrew hebrew iso88598 iso885981988 iso88598e iso88598i isoir138 logical visual"},
    {"iso-8859-10", "csisolatin6 iso885910 isoir157 l6 latin6"},
    {"iso-8859-13", "iso885913"},
    {"iso-8859-14", "iso885914"},
    {"iso-8859-15", "csisolatin9 iso885915 l9"},
    {"koi8-r", "cskoi8r koi koi8 koi8r"},
    {"koi8-u", "koi8ru koi8u"},
    {"macintosh", "csmacintosh mac macintosh macroman xmacroman"},
    {"windows-874", "dos874 iso885911 tis620 windows874"},
    {"windows-1250", "cp1250 windows1250 xcp1250"},
    {"windows-1251", "cp1251 windows1251 xcp1251"},
    {"windows-1253", "cp1253 windows1253 xcp1253"},
    {"windows-1254", "cp1254 csisolatin5 iso88599 iso885991989 isoir148 l5 latin5 windows1254 xcp1254"},
    {"windows-1255", "cp1255 windows1255 xcp1255"},
    {"windows-1256", "cp1256 windows1256 xcp1256"},
    {"windows-1257", "cp1257 windows1257 xcp1257"},
    {"windows-1258", "cp1258 windows1258 xcp1258"},
    {"x-mac-cyrillic", "xmaccyrillic xmacukrainian"},
    {"gb18030", "chinese cp936 csgb2312 csiso58gb231280 gb18030 gb2312 gb231280 gbk isoir58 xgbk"},
    {"big5-hkscs", "big5 big5hkscs cnbig5 cp950 csbig5 xxbig5"},
    {"euc-jp", "cseucpkdfmtjapanese eucjp xeucjp"},
    {"iso-2022-jp", "csiso2022jp iso2022jp"},
    {"shift_jis", "cp932 csshiftjis ms932 mskanji shiftjis sjis windows31j xsjis"},
    {"windows-949", "cp949 cseuckr csksc56011987 euckr isoir149 korean ksc5601 ksc56011987 ksc56011989 windows949"},
    {"utf-16be", "unicodefffe utf16be"},
    {"utf-16le", "csunicode iso10646ucs2 ucs2 unicode unicodefeff utf16 utf16le"},
};

constexpr std::array<std::string_view, 17> kDosPages = {"437", "720", "737", "775", "850", "852", "855", "857", "858",
                                                        "860", "861", "862", "863", "864", "865", "866", "869"};

std::string plain_name(std::string_view name) {
    auto plain = ascii_lower(name);
    std::erase_if(plain, [](char c) { return !is_digit(c) && (c < 'a' || c > 'z'); });
    return plain;
}

// The name of its converter, which is empty for what `text_of_bytes` reads; absent for a name that means nothing.
std::optional<std::string> converter_for(std::string_view name) {
    const auto plain = plain_name(name);
    for (const auto& [converter, names] : kCharsets)
        if (contains(split(names, ' '), plain)) return converter;
    for (const std::string_view prefix : {"", "cp", "ibm", "csibm", "dos"})
        if (plain.starts_with(prefix) &&
            std::ranges::count(kDosPages, std::string_view(plain).substr(prefix.size())) > 0)
            return "ibm-" + plain.substr(prefix.size());
    return std::nullopt;
}

// Converts piece by piece, since a large text as UTF-16 between the two would take twice its size. Bytes that mean
// nothing become U+FFFD.
std::string converted(std::string_view bytes, const std::string& charset) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::LocalUConverterPointer converter(ucnv_open(charset.c_str(), &status));
    std::string text;
    text.reserve(bytes.size() + bytes.size() / 8);
    std::array<char16_t, 4096> piece;
    std::size_t kept = 0;  // the first half of a character, whose other half comes with the next piece
    while (true) {
        const char* at = bytes.data();
        auto* end = piece.data() + kept;
        ucnv_toUnicode(converter.getAlias(), &end, piece.data() + piece.size(), &at, bytes.data() + bytes.size(),
                       nullptr, /*flush=*/true, &status);
        const bool goes_on = status == U_BUFFER_OVERFLOW_ERROR;
        const bool stands_still = at == bytes.data() && end == piece.data() + kept;
        if (goes_on ? stands_still : U_FAILURE(status))
            throw Error(fmt::format("the system's ICU cannot read the encoding {}", charset));
        kept = goes_on && U16_IS_LEAD(end[-1]) ? 1 : 0;
        icu::UnicodeString(false, piece.data(), static_cast<std::int32_t>(end - piece.data() - kept))
            .toUTF8String(text);
        if (!goes_on) return text;
        piece[0] = end[-1];
        bytes.remove_prefix(static_cast<std::size_t>(at - bytes.data()));
        status = U_ZERO_ERROR;
    }
}

}  // namespace

bool is_charset(std::string_view name) { return converter_for(name).has_value(); }

bool is_windows_1252(std::string_view name) { return converter_for(name) == "windows-1252"; }

std::string text_in_charset(std::string bytes, std::string_view name) {
    constexpr std::string_view kMark = "\xEF\xBB\xBF";
    if (bytes.starts_with(kMark)) return text_of_bytes(bytes.substr(kMark.size()));
    if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF")) return converted(bytes, "UTF-16");
    if (name.empty()) return text_of_bytes(std::move(bytes));
    const auto converter = converter_for(name);
    if (!converter && !valid_utf8(bytes)) throw Error(fmt::format("unknown charset '{}'", name));
    return !converter || converter->empty() ? text_of_bytes(std::move(bytes)) : converted(bytes, *converter);
}

std::optional<std::string> bytes_in_charset(std::string_view text, std::string_view name) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::LocalUConverterPointer converter(ucnv_open(converter_for(name).value().c_str(), &status));
    ucnv_setFromUCallBack(converter.getAlias(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    const auto letters = icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int>(text.size())));
    std::string bytes(static_cast<std::size_t>(UCNV_GET_MAX_BYTES_FOR_STRING(letters.length(), 4)), '\0');
    bytes.resize(static_cast<std::size_t>(
        letters.extract(bytes.data(), static_cast<int>(bytes.size()), converter.getAlias(), status)));
    return U_FAILURE(status) ? std::nullopt : std::optional(bytes);
}

}  // namespace tavro
