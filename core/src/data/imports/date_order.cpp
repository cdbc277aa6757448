#include "imports/date_order.h"

#include <fmt/format.h>

#include "base/error.h"

namespace tavro {

namespace {

DateOrder other(DateOrder order) {
    return order == DateOrder::day_first ? DateOrder::month_first : DateOrder::day_first;
}

// "'12/30/2026' in the column 'Date' is month first", for the first date that shows this order.
std::string evidence(const std::vector<std::string>& header, const FileSigns& signs, DateOrder order) {
    const auto example = order == DateOrder::day_first ? &DateSigns::day_first : &DateSigns::month_first;
    const auto& date = signs.dates().*example;
    std::size_t place = 0;
    while (signs.column(place).dates.*example != date) ++place;
    return fmt::format("'{}' in the column '{}' is {}", date, header[place], text_of(order));
}

}  // namespace

std::string both_readings(std::string_view date, DateOrder other) {
    return fmt::format("{} with date_order='{}', and {} with date_order='{}'", date_as_read(date, DateOrder::day_first),
                       text_of(DateOrder::day_first), date_as_read(date, other), text_of(other));
}

FileDateOrder file_date_order(const std::vector<std::string>& header, const FileSigns& signs,
                              const ImportSettings& settings, const EarlierFiles::Dates& earlier, const DatedKey& key) {
    const auto& dates = signs.dates();
    // That the year comes first says nothing of dates in which it does not.
    const auto given = settings.date_order == DateOrder::year_first ? std::nullopt : settings.date_order;
    if (dates.contradict()) {
        if (given) return {*given};
        throw Error(fmt::format(
            "the file's dates contradict each other: {}, {}. Give date_order='{}' or date_order='{}' for those that may "
            "be either; a column with only one of the two orders keeps it",
            evidence(header, signs, DateOrder::day_first), evidence(header, signs, DateOrder::month_first),
            text_of(DateOrder::day_first), text_of(DateOrder::month_first)));
    }
    if (const auto shown = dates.order()) {
        if (given && given != shown)
            throw Error(fmt::format("{}: give date_order='{}'", evidence(header, signs, *shown), text_of(*shown)));
        const bool changed = earlier.order && earlier.order != shown;
        if (!given && changed) {
            const auto staying = key.rows_that_stay ? key.rows_that_stay() : std::string();
            throw Error(fmt::format(
                "{}, but the earlier files of this recipe were read {}. Give date_order='{}' for this file; "
                "if the earlier ones were read wrongly, load them again with it{}{}",
                evidence(header, signs, *shown), text_of(*earlier.order), text_of(*shown), staying.empty() ? "" : ". ",
                staying));
        }
        return {.order = *shown, .earlier = changed ? earlier.order : std::nullopt};
    }
    if (given) {
        const bool changed = dates.have_order() && earlier.order != given;
        return {.order = *given, .earlier = changed ? earlier.order : std::nullopt};
    }
    if (earlier.order && !earlier.assumed) return {*earlier.order};
    if (!key.open.empty() && !settings.earlier.recipe.empty()) {
        throw Error(fmt::format(
            "this recipe tells its rows apart by dates that may be either of two: {}. Ask the user which is right, and "
            "give that one",
            both_readings(key.open, DateOrder::month_first)));
    }
    FileDateOrder usual;
    if (!dates.open.empty()) {
        usual.assumed = fmt::format("{}; if not, give date_order='{}'", date_as_read(dates.open, usual.order),
                                    text_of(other(usual.order)));
        if (!key.open.empty())
            *usual.assumed += ". Make sure before you load it: the key holds dates, so rows with wrong ones would stay";
    }
    return usual;
}

}  // namespace tavro
