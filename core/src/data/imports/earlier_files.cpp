#include "imports/earlier_files.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/text.h"
#include "db/sql.h"
#include "imports/csv.h"
#include "imports/file_signs.h"
#include "imports/lines.h"

namespace tavro {

namespace {

// Absent for a file that the recipe, as it is now, no longer reads.
std::optional<DateSigns> dates_of(std::string bytes, const ImportSettings& settings,
                                  const std::vector<VisibleField>& fields) try {
    const auto csv = read_csv_file(std::move(bytes), {.delimiter = settings.delimiter,
                                                      .encoding = settings.encoding,
                                                      .header_line = settings.header_line,
                                                      .earlier = settings.earlier.lines});
    return FileSigns(csv, fed_types(csv.header, match_columns(csv.header, settings, fields), fields)).dates();
} catch (const Error&) {
    return std::nullopt;
}

}  // namespace

EarlierFiles::Dates dates_of_stored_files(db::Connection& db, const ImportSettings& settings,
                                          const std::vector<VisibleField>& fields) {
    // Most files have a day above 12 somewhere, so the first one mostly ends the search.
    constexpr int kMostRead = 10;
    EarlierFiles::Dates read;
    for (auto& file : db.query("SELECT data FROM _tavro_file_blobs JOIN "
                               "(SELECT stored_file, max(id) AS newest FROM _tavro_imports "
                               "WHERE recipe=? AND table_name=? AND dry_run=0 GROUP BY stored_file) ON stored_file=id "
                               "ORDER BY newest DESC LIMIT ?",
                               settings.earlier.recipe, settings.table, kMostRead)) {
        const auto dates = dates_of(file.text(0), settings, fields);
        if (!dates) continue;
        if (const auto order = dates->order()) return {.order = order};
        if (dates->have_order()) read = {.order = DateOrder::day_first, .assumed = true};
    }
    return read;
}

std::string rows_that_would_stay(db::Connection& db, const ImportSettings& settings,
                                 const std::vector<VisibleField>& fields) {
    // Whoever removes these rows loads their files again, so they do not include those of a file that is gone.
    const auto imports = fmt::format(
        "FROM _tavro_imports WHERE recipe={} AND table_name={} AND stored_file IN (SELECT id FROM _tavro_files)",
        sql::literal(settings.earlier.recipe), sql::literal(settings.table));
    // As the history names the rows.
    auto key = sql::primary_key(sql::table_columns(db, settings.table));
    if (key.empty()) key = {"_rowid_"};
    const auto rows = fmt::format(
        "FROM {} WHERE json_array({}) IN (SELECT row_key FROM _tavro_history WHERE table_name={} AND op='insert' AND "
        "import_id IN (SELECT write_number {}))",
        sql::ident(settings.table), sql::idents(key), sql::literal(settings.table), imports);
    const auto count = db.count("SELECT count(*) " + rows);
    if (count == 0) return {};

    const auto files = db.texts(fmt::format(
        "SELECT name || ' (' || id || ')' FROM _tavro_files WHERE id IN (SELECT stored_file {} AND dry_run=0) "
        "ORDER BY rowid",
        imports));
    const auto staying = fmt::format(
        "Their {} row(s) in '{}' would then stay beside the new ones, since the key holds a date: those that came from {}. ",
        count, settings.table, join(files, ", "));
    const auto columns = names_of(fields);
    if (key[0] != "_rowid_" && !std::ranges::all_of(key, [&](const auto& name) { return contains(columns, name); }))
        return staying + "Somebody who sees the whole key of the table removes them first";
    return fmt::format(
        "{}So remove them before you load these files again, in this order: save the recipe for a table that does not "
        "exist, which frees this one (`import_recipe_save`), run the following with `sql_execute`, and save the recipe as "
        "it was. DELETE {}",
        staying, rows);
}

}  // namespace tavro
