#include "local_dates.h"

#include <fmt/format.h>
#include <unicode/dtptngen.h>
#include <unicode/gregocal.h>
#include <unicode/regex.h>
#include <unicode/smpdtfmt.h>
#include <unicode/strenum.h>
#include <unicode/timezone.h>
#include <unicode/uloc.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine.h"

namespace tavro::sandbox {

namespace {

// A bad argument, which the language reports as a RangeError.
class BadOption : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};
// The engine holds the exception already.
struct Thrown {};

enum Kind { date_and_time, date_only, time_only };
struct Shape {
    const char* name;
    std::string_view usual;  // the fields that are shown when the script names none
    // Without any argument the text stays what it has always been here, since scripts may have made keys from it.
    const char* plain;
};
constexpr Shape shapes[] = {{"toLocaleString", "yMdjms", "MM/dd/uuuu, hh:mm:ss a"},
                            {"toLocaleDateString", "yMd", "MM/dd/uuuu"},
                            {"toLocaleTimeString", "jms", "hh:mm:ss a"}};

struct Field {
    const char* option;
    char letter;               // in a pattern
    std::optional<Kind> part;  // of which naming the field replaces the usual ones
};
constexpr Field fields[] = {
    {"weekday", 'E', date_only}, {"era", 'G', {}},           {"year", 'y', date_only},
    {"month", 'M', date_only},   {"day", 'd', date_only},    {"hour", 'j', time_only},
    {"minute", 'm', time_only},  {"second", 's', time_only}, {"timeZoneName", 'z', {}},
};
// Each makes the field as many letters long as its place tells.
constexpr std::string_view widths[] = {"numeric", "2-digit", "short", "long", "narrow"};
constexpr const char* unknown_options[] = {"dateStyle", "timeStyle", "hourCycle", "dayPeriod",
                                           "fractionalSecondDigits"};

std::string pattern_of(const Field& field, std::string_view width) {
    const auto* found = std::ranges::find(widths, width);
    if (found == std::end(widths))
        throw BadOption(fmt::format("Value {} out of range for the option {} of a date's text", width, field.option));
    return std::string(found - widths + 1, field.letter);
}

void check(UErrorCode status) {
    if (U_FAILURE(status)) throw std::runtime_error(fmt::format("no text of this date: {}", u_errorName(status)));
}

// How a script wants its dates, whatever the zone.
struct Wishes {
    std::string language = "en-US", skeleton;
    std::optional<bool> half_days;  // with AM and PM

    auto operator<=>(const Wishes&) const = default;
};

class Options {
  public:
    Options(JSContext* js, JSValueConst object) : js_(js), object_(object) {}

    std::optional<std::string> text(const char* name) const {
        const auto given = member(name);
        if (JS_IsUndefined(given.get())) return std::nullopt;
        auto text = text_of(js_, given.get());
        if (!text) throw Thrown();
        return text;
    }

    Wishes wishes(Kind kind) const {
        for (const char* unknown : unknown_options)
            if (text(unknown))
                throw BadOption(fmt::format("the option {} of a date's text is not known here", unknown));
        Wishes wishes;
        bool names_fields = false;
        for (const auto& field : fields) {
            const auto width = text(field.option);
            if (!width) continue;
            wishes.skeleton += pattern_of(field, *width);
            names_fields |= field.part && (kind == date_and_time || field.part == kind);
        }
        if (!names_fields) wishes.skeleton += shapes[kind].usual;
        if (const auto half = member("hour12"); !JS_IsUndefined(half.get()))
            wishes.half_days = JS_ToBool(js_, half.get()) != 0;
        return wishes;
    }

  private:
    Value member(const char* name) const {
        Value member(js_, JS_IsUndefined(object_) ? JS_UNDEFINED : JS_GetPropertyStr(js_, object_, name));
        if (member.failed()) throw Thrown();
        return member;
    }

    JSContext* js_;
    JSValueConst object_;
};

std::string language_of(JSContext* js, JSValueConst argument) {
    if (JS_IsUndefined(argument)) return "en-US";
    const Value first(js, JS_IsArray(argument) ? JS_GetPropertyUint32(js, argument, 0) : JS_DupValue(js, argument));
    const auto text = first.failed() ? std::nullopt : text_of(js, first.get());
    if (!text) throw Thrown();
    return JS_IsUndefined(first.get()) ? "en-US" : *text;
}

// A language that the library does not know would get the one of the machine.
icu::Locale locale_of(const std::string& tag) {
    UErrorCode status = U_ZERO_ERROR;
    const auto locale = icu::Locale::forLanguageTag(tag, status);
    if (U_FAILURE(status) || locale.isBogus() || *locale.getLanguage() == 0)
        throw BadOption(fmt::format("Incorrect locale information provided: {}", tag));
    for (int i = 0; i < uloc_countAvailable(); ++i)
        if (icu::Locale(uloc_getAvailable(i)).getLanguage() == std::string_view(locale.getLanguage())) return locale;
    return icu::Locale::getUS();
}

// The zone's name as the library has it, which scripts may write in any case.
icu::UnicodeString known_name(const icu::UnicodeString& name) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::StringEnumeration> known(icu::TimeZone::createEnumeration(status));
    check(status);
    while (const auto* one = known->snext(status))
        if (one->caseCompare(name, U_FOLD_CASE_DEFAULT) == 0) return *one;
    return name;
}

std::unique_ptr<icu::TimeZone> zone_of(const std::string& name) {
    // Longer than any name. The library reads an offset of a million digits for seconds.
    constexpr std::size_t longest = 50;
    if (name.size() <= longest) {
        const bool is_offset = name.starts_with('+') || name.starts_with('-');
        const auto id = icu::UnicodeString::fromUTF8(is_offset ? "GMT" + name : name);
        const auto& unknown = icu::TimeZone::getUnknown();
        std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(id));
        if (*zone == unknown) zone.reset(icu::TimeZone::createTimeZone(known_name(id)));
        if (*zone != unknown) return zone;
    }
    throw BadOption(fmt::format("Invalid time zone specified: {}", name));
}

using Format = std::unique_ptr<icu::SimpleDateFormat>;

Format format_of(const icu::UnicodeString& pattern, const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    auto format = std::make_unique<icu::SimpleDateFormat>(pattern, locale, status);
    check(status);
    // The dates of scripts follow today's calendar also before its time.
    if (const auto* calendar = dynamic_cast<const icu::GregorianCalendar*>(format->getCalendar())) {
        std::unique_ptr<icu::GregorianCalendar> endless(calendar->clone());
        endless->setGregorianChange(-std::numeric_limits<double>::max(), status);
        format->adoptCalendar(endless.release());
    }
    return format;
}

Format format_of(const Wishes& wishes) {
    const auto locale = locale_of(wishes.language);
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::DateTimePatternGenerator> patterns(
        icu::DateTimePatternGenerator::createInstance(locale, status));
    check(status);
    auto skeleton = icu::UnicodeString::fromUTF8(wishes.skeleton);
    if (wishes.half_days) skeleton.findAndReplace(u"j", *wishes.half_days ? u"h" : u"H");
    auto pattern = patterns->getBestPattern(skeleton, UDATPG_MATCH_HOUR_FIELD_LENGTH, status);
    // Scripts name English Canada to get 2026-01-31, and the data of some versions of the library give 1/31/2026.
    if (locale == icu::Locale::getCanada())
        pattern = icu::RegexMatcher(u"M+/d+/y+", pattern, 0, status).replaceAll(u"y-MM-dd", status);
    check(status);
    return format_of(pattern, locale);
}

// To make a format takes thousands of times as long as to use it, and a script uses the same one for all its records.
class Formats {
  public:
    icu::SimpleDateFormat& plain(Kind kind) {
        auto& format = formats_[Wishes()];
        if (!format) format = format_of(icu::UnicodeString::fromUTF8(shapes[kind].plain), icu::Locale::getUS());
        return *format;
    }
    icu::SimpleDateFormat& operator[](const Wishes& wishes) {
        constexpr std::size_t most = 20;
        if (formats_.size() >= most && !formats_.contains(wishes)) formats_.clear();
        auto& format = formats_[wishes];
        if (!format) format = format_of(wishes);
        return *format;
    }

  private:
    std::map<Wishes, Format> formats_;
};

std::string text_of_date(JSContext* js, double date, std::span<JSValueConst> arguments, Kind kind, Formats& formats) {
    if (std::isnan(date)) return "Invalid Date";
    const bool is_plain = std::ranges::all_of(arguments, [](JSValueConst value) { return JS_IsUndefined(value); });
    const Options options(js, arguments.size() > 1 ? arguments[1] : JS_UNDEFINED);
    auto wishes = is_plain ? Wishes() : options.wishes(kind);
    if (!is_plain) wishes.language = language_of(js, arguments[0]);
    auto zone = zone_of(options.text("timeZone").value_or("UTC"));
    auto& format = is_plain ? formats.plain(kind) : formats[wishes];
    format.adoptTimeZone(zone.release());
    icu::UnicodeString formatted;
    format.format(date, formatted);
    // The narrow blank before AM and PM, which newer data have, is one that no reader of dates takes.
    formatted.findAndReplace(u"\u202F", u" ");
    std::string text;
    return formatted.toUTF8String(text);
}

JSValue to_local_text(JSContext* js, JSValueConst date, int count, JSValueConst* arguments, int kind, void* formats) {
    if (!JS_IsDate(date)) return JS_ThrowTypeError(js, "not a Date object");
    double time = 0;
    if (JS_ToFloat64(js, &time, date) < 0) return JS_EXCEPTION;
    return guarded(js, [&] {
        try {
            return new_text(js, text_of_date(js, time, {arguments, static_cast<std::size_t>(count)},
                                             static_cast<Kind>(kind), *static_cast<Formats*>(formats)));
        } catch (const BadOption& error) {
            return JS_ThrowRangeError(js, "%s", error.what());
        } catch (const Thrown&) {
            return JS_EXCEPTION;
        }
    });
}

}  // namespace

int add_local_dates(JSContext* js) {
    const Value global(js, JS_GetGlobalObject(js));
    const Value constructor(js, JS_GetPropertyStr(js, global.get(), "Date"));
    const Value dates(js, JS_GetPropertyStr(js, constructor.get(), "prototype"));
    for (const Kind kind : {date_and_time, date_only, time_only}) {
        const auto* name = shapes[kind].name;
        const auto release = [](void* formats) { delete static_cast<Formats*>(formats); };
        auto formats = std::make_unique<Formats>();
        const JSValue function = JS_NewCClosure(js, to_local_text, name, release, 0, kind, formats.get());
        if (JS_IsException(function)) return -1;
        formats.release();
        if (JS_DefinePropertyValueStr(js, dates.get(), name, function, JS_PROP_WRITABLE | JS_PROP_CONFIGURABLE) < 0)
            return -1;
    }
    return 0;
}

}  // namespace tavro::sandbox
