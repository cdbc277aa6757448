#include "imports/lines.h"

#include <fmt/format.h>
#include <unicode/translit.h>

#include <algorithm>
#include <memory>

#include "base/text.h"
#include "catalog/tables.h"
#include "imports/cells.h"

namespace tavro {

namespace {

// "Montant TTC" feeds the column montant_ttc.
std::string normalise_column_name(std::string_view name) {
    const auto replaced = replace_symbols(lower(name), "_");
    const auto start = replaced.find_first_not_of('_');
    if (start == replaced.npos) return {};
    return replaced.substr(start, replaced.find_last_not_of('_') + 1 - start);
}

std::vector<ColumnMatch> match_as_told(const std::vector<std::string>& header, const ImportSettings& settings,
                                       const std::vector<std::string>& columns) {
    std::vector<ColumnMatch> matches;
    std::vector<std::string> not_in_table, not_in_file, faults;
    for (std::size_t position = 0; position < header.size(); ++position) {
        const auto& column = member(settings.columns, header[position]);
        if (!column.is_string()) continue;
        matches.push_back({position, column});
        if (!contains(columns, column.text())) not_in_table.push_back(fmt::format("'{}'", column.text()));
    }
    for (const auto& [name, column] : settings.columns.items())
        if (!contains(header, name)) not_in_file.push_back(fmt::format("'{}'", name));
    if (!not_in_table.empty()) {
        faults.push_back(fmt::format("column {} unknown in {}. Columns: {}", join(not_in_table, ", "), settings.table,
                                     join(columns, ", ")));
    }
    if (!not_in_file.empty()) {
        faults.push_back(
            fmt::format("the file has no column {}. Its columns: {}", join(not_in_file, ", "), told_columns(header)));
    }
    if (!faults.empty()) throw Error(join(faults, ". "));
    return matches;
}

// Writes letters without their accents, by one of ICU's rules.
class LetterRule {
  public:
    explicit LetterRule(const char* rule) : rule_(icu::Transliterator::createInstance(rule, UTRANS_FORWARD, status_)) {
        if (U_FAILURE(status_)) throw Error(fmt::format("the rule {} for letters is missing", rule));
    }

    std::string operator()(std::string_view text) const {
        auto letters = icu::UnicodeString::fromUTF8(text);
        rule_->transliterate(letters);
        std::string plain;
        return letters.toUTF8String(plain);
    }

  private:
    UErrorCode status_ = U_ZERO_ERROR;
    std::unique_ptr<icu::Transliterator> rule_;
};

// "Prénom (usuel)" as prenom_usuel.
std::string plain_column_name(std::string_view name, const LetterRule& plain) {
    auto words = split(normalise_column_name(plain(name)), '_');
    std::erase(words, "");
    return join(words, "_");
}

std::vector<ColumnMatch> match_by_name(const std::vector<std::string>& header,
                                       const std::vector<std::string>& columns) {
    std::vector<ColumnMatch> matches;
    std::vector<std::size_t> others;
    auto free = columns;
    for (std::size_t position = 0; position < header.size(); ++position) {
        const auto column = normalise_column_name(header[position]);
        if (contains(columns, column)) {
            matches.push_back({position, column});
            std::erase(free, column);
        } else {
            others.push_back(position);
        }
    }
    // The second rule writes "Größe" as groesse.
    for (const char* rule : {"Latin-ASCII", "de-ASCII"}) {
        if (free.empty() || others.empty()) break;
        const LetterRule plain(rule);
        std::erase_if(others, [&](std::size_t position) {
            const auto column = plain_column_name(header[position], plain);
            if (!contains(free, column)) return false;
            matches.push_back({position, column});
            return true;
        });
    }
    std::ranges::sort(matches, {}, &ColumnMatch::position);
    return matches;
}

// The types are as FileSigns takes them.
void refuse_mixed_currencies(const std::vector<std::string>& header, std::span<const std::string> types,
                             const FileSigns& signs) {
    std::vector<std::string> columns;
    for (std::size_t place = 0; place < header.size(); ++place) {
        const auto& currencies = signs.column(place).currencies;
        if (holds_numbers(types[place]) && currencies.size() > 1)
            columns.push_back(
                fmt::format("the column '{}' holds several currencies ({})", header[place], join(currencies, ", ")));
    }
    if (columns.empty()) return;
    throw Error(fmt::format("{}: feed it to a text column with `columns`, or leave it out", join(columns, "; ")));
}

}  // namespace

std::vector<ColumnMatch> match_columns(const std::vector<std::string>& header, const ImportSettings& settings,
                                       const std::vector<VisibleField>& fields) {
    const auto columns = names_of(fields);
    auto matches = settings.columns.empty() ? match_by_name(header, columns) : match_as_told(header, settings, columns);
    if (matches.empty()) {
        throw Error(
            fmt::format("no file column matches a column of {}: give `columns` = {{file column: table column}}. "
                        "File columns: {}",
                        settings.table, told_columns(header)));
    }
    return matches;
}

LineReader::LineReader(db::Connection& db, const CsvFile& csv, const ImportSettings& settings,
                       const std::vector<ColumnMatch>& matches, const std::vector<VisibleField>& fields,
                       std::string_view file_name)
    : db_(db), csv_(csv), settings_(settings), fields_(fields), file_name_(file_name) {
    for (const auto& match : matches) targets_[place_of(match.column)].sources.push_back({match.position});
    if (settings.source_column) source_ = place_of(*settings.source_column);
    for (const auto& key : settings.key_columns) keys_.push_back(place_of(key));
    if (settings.replaces_period()) period_ = place_of(*settings.period_column);
    learn_formats();
}

std::size_t LineReader::place_of(const std::string& column) {
    const auto place = static_cast<std::size_t>(std::ranges::find(columns_, column) - columns_.begin());
    if (place < columns_.size()) return place;

    const auto field = std::ranges::find(fields_, column, &VisibleField::name);
    columns_.push_back(column);
    targets_.push_back({.type = field == fields_.end() ? "" : field->type,
                        .required = db_.count("SELECT \"notnull\" FROM pragma_table_info(?) WHERE name=?",
                                              settings_.table, column) != 0});
    return place;
}

void LineReader::learn_formats() {
    std::vector<std::string> types(csv_.header.size());
    for (const auto& target : targets_)
        for (const auto& source : target.sources) types[source.position] = target.type;
    signs_ = FileSigns(csv_, types);
    refuse_mixed_currencies(csv_.header, types, signs_);
    date_order_ = file_date_order(csv_.header, signs_, settings_);

    auto numbers = signs_.numbers();
    if (!numbers.comma && !numbers.point) {
        numbers.comma = settings_.earlier.decimal == ",";
        numbers.point = settings_.earlier.decimal == ".";
    }
    for (auto& target : targets_) {
        for (auto& [position, format] : target.sources) {
            const auto& column = signs_.column(position);
            const auto own_order = column.dates.order();
            format = {.column_type = target.type,
                      .numbers = NumberFormat(column.numbers, settings_.decimal, numbers),
                      .dates = {.order = own_order ? own_order : date_order_.order,
                                .begin_with_year = !settings_.date_order && column.dates.begin_with_year(),
                                .languages = signs_.dates().languages}};
        }
    }
}

Json LineReader::date_orders() const {
    Json orders = Json::object();
    for (std::size_t place = 0; place < columns_.size(); ++place) {
        if (!holds_dates(targets_[place].type)) continue;
        for (const auto& [position, format] : targets_[place].sources)
            if (signs_.column(position).dates.have_order())
                orders[columns_[place]] = format.dates.begin_with_year ? "year first" : text_of(*format.dates.order);
    }
    return orders;
}

EarlierFiles LineReader::shown() const {
    const char decimal = signs_.numbers().decimal_mark();
    return {.date_order = signs_.dates().have_order() ? std::optional(date_order_.order) : std::nullopt,
            .decimal = decimal ? std::string(1, decimal) : "",
            .encoding = csv_.readings.empty() && !csv_.encoding.starts_with("utf-") ? csv_.encoding : "",
            .names = csv_.header,
            .header_line = settings_.header_line};
}

std::vector<LineFault> LineReader::read(std::size_t line, std::vector<db::Value>& values) {
    if (auto fault = csv_.fault(line); !fault.empty()) return {{"", {std::move(fault)}}};

    std::vector<LineFault> faults;
    std::vector<std::size_t> refused;
    for (std::size_t place = 0; place < columns_.size(); ++place) {
        auto refusal = read_cells(line, targets_[place], values[place]);
        if (!refusal) continue;
        faults.push_back({fmt::format("column {}: ", columns_[place]), *std::move(refusal)});
        refused.push_back(place);
    }
    if (source_) values[*source_] = file_name_;

    const auto is_empty = [&](std::size_t place) {
        return values[place] == db::Value() && std::ranges::find(refused, place) == refused.end();
    };
    for (std::size_t place = 0; place < columns_.size(); ++place) {
        if (!is_empty(place)) continue;
        if (std::ranges::find(keys_, place) != keys_.end()) {
            faults.push_back({fmt::format("key '{}' ", columns_[place]), {"is empty"}});
        } else if (period_ == place) {
            faults.push_back({fmt::format("period '{}' ", columns_[place]), {"is empty"}});
        } else if (targets_[place].required) {
            faults.push_back(
                {fmt::format("column {}: ", columns_[place]), {"it is empty, and the table needs a value"}});
        }
    }
    return faults;
}

bool LineReader::is_remark(std::size_t line) const {
    std::size_t filled = 0, words = 0;
    for (const auto cell : csv_.row(line)) {
        if (is_blank(cell)) continue;
        ++filled;
        words += !read_lone_number(without_unit(trim(cell)).number);
    }
    if (words > 1 || !csv_.fault(line).empty()) return false;

    bool lacks_key = false, is_refused = false;
    for (std::size_t place = 0; place < columns_.size(); ++place) {
        db::Value value;
        const bool refused = read_cells(line, targets_[place], value).has_value();
        is_refused |= refused;
        const bool is_key = std::ranges::find(keys_, place) != keys_.end() && place != source_;
        lacks_key |= is_key && !refused && value == db::Value();
    }
    const bool is_alone = filled == 1 && csv_.header.size() > 1 && !is_blank(csv_.cell(line, 0));
    return lacks_key + is_refused + is_alone >= 2;
}

std::optional<CellRefusal> LineReader::read_cells(std::size_t line, const Target& target, db::Value& value) const {
    value = nullptr;
    const auto width = csv_.width(line);
    for (const auto& [position, format] : target.sources) {
        if (position >= width) break;  // the positions ascend, and the row has no more cells
        auto converted = convert_import_cell(csv_.cell(line, position), format);
        if (auto* refusal = std::get_if<CellRefusal>(&converted)) return std::move(*refusal);
        auto& read = std::get<db::Value>(converted);
        if (read == db::Value()) continue;
        // Two cells that feed one column must agree, because nothing says which of them is meant.
        if (value != db::Value() && value != read)
            return CellRefusal{"several columns of the file feed it, with different values"};
        value = std::move(read);
    }
    return std::nullopt;
}

}  // namespace tavro
