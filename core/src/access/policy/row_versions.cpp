#include "policy/row_versions.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "base/ascii.h"
#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

// A blank keeps its name apart from every table that a rule may read.
constexpr std::string_view kAskedRow = R"(temp."h row")";

constexpr const char* kRowNumber = "_rowid_";

// A new row with the key of a deleted one is another row, and seeing it gives no right to the old one's changes. So is
// one that was given the key of a row that now has another.
constexpr std::string_view kBeginning = R"(
    SELECT max(id + (op='delete')) FROM main._tavro_history WHERE table_name=? AND row_key=?
    AND (op IN ('insert','delete') OR column_name IN (SELECT value FROM json_each(?))))";

// The old value comes only where a rule may read its column. A statement fails on one of 32 MB, so a blob tells of it.
constexpr std::string_view kOlder = R"(
    SELECT id, op, column_name, import_id, iif(column_name IN ({}), iif(octet_length(old)>30000000, x'', old), NULL)
    FROM main._tavro_history WHERE table_name=? AND row_key=? AND id<? ORDER BY id DESC)";

// Judges the row that is asked about. With every step it reads the table of that row again and judges what stands there
// by then. It never ends, so that what the rules look up is looked up once for all versions. The name of the second
// clause makes SQLite read the rules' names as it does in a policy's views (third_party/patches).
constexpr std::string_view kJudge = R"(
    WITH RECURSIVE "h turns"("h turn") AS (SELECT 1 UNION ALL SELECT 1 FROM "h turns"),
    _tp_row AS (SELECT {} FROM "h turns" CROSS JOIN {} AS t) SELECT * FROM _tp_row)";

// Whether any of the rules may name the column. Their words are those of plain letters, so a name with others counts by
// its parts.
bool may_name(const std::set<std::string>& words, std::string_view column) {
    return std::ranges::includes(words, sql::words(column));
}

bool keeps_any_type(std::string_view declared) {
    const auto type = ascii_lower(declared);
    return type.empty() || type == "any" || type.find("blob") != type.npos;
}

bool may_be_a_number(const db::Value& value) {
    const auto* text = std::get_if<std::string>(&value);
    constexpr std::string_view kOtherStarts = "+-.I";  // an infinite number is written "Inf"
    return text && !text->empty() && (is_digit(text->front()) || kOtherStarts.find(text->front()) != kOtherStarts.npos);
}

// The column with its type and its order, which decide how a rule compares it.
std::string column_definition(db::Connection& db, const std::string& table, const std::string& column) {
    const char *type = nullptr, *collation = nullptr;
    sqlite3_table_column_metadata(db.handle(), "main", table.c_str(), column.c_str(), &type, &collation, nullptr,
                                  nullptr, nullptr);
    return fmt::format("{} {} COLLATE {}", sql::ident(column), type ? sql::ident(type) : "",
                       sql::ident(collation ? collation : "BINARY"));
}

}  // namespace

std::string row_with_key(const std::string& table, const std::vector<std::string>& key_columns, std::string_view key) {
    std::vector<std::string> values, match;
    for (const auto& column : key_columns) values.push_back("t." + sql::ident(column));
    if (values.empty()) values.push_back(fmt::format("t.{}", kRowNumber));
    for (std::size_t i = 0; i < values.size(); ++i)
        match.push_back(fmt::format("{} IS json_extract({}, '$[{}]')", values[i], key, i));
    return fmt::format("main.{} AS t WHERE {} AND json_array({}) = {}", sql::ident(table), join(match, " AND "),
                       join(values, ","), key);
}

std::string shows_row(const TeamRule& rule) { return fmt::format("CASE WHEN ({}) THEN 1 ELSE 0 END", rule.filter); }

RowVersions::AskedRow::~AskedRow() {
    // The pool's next user of the connection writes nothing. Should this fail, the file is open for reading only.
    const auto sql = fmt::format("DROP TABLE IF EXISTS {}; PRAGMA query_only=ON;", kAskedRow);
    sqlite3_exec(db.handle(), sql.c_str(), nullptr, nullptr, nullptr);
}

RowVersions::RowVersions(db::Connection& db, std::string table, std::vector<std::string> key_columns,
                         const std::vector<TeamRule>& rules, LookAlike look_alike)
    : table_(std::move(table)),
      key_columns_(std::move(key_columns)),
      rules_(rules.size()),
      look_alike_(std::move(look_alike)),
      asked_(db),
      beginning_(db.prepare(kBeginning)) {
    if (std::ranges::all_of(rules, [](const TeamRule& rule) { return rule.filter == "1"; })) return;
    find_columns(rules);
    prepare(rules);
}

void RowVersions::find_columns(const std::vector<TeamRule>& rules) {
    std::set<std::string> words;
    for (const auto& rule : rules) words.merge(sql::words(rule.filter));
    for (const auto& column : sql::table_columns(asked_.db, table_)) {
        // A row needs one column at least.
        if (order_.empty() || may_name(words, column.name))
            columns_.push_back({column.name, keeps_any_type(column.type)});
        order_.push_back(column.name);
    }
    if (words.contains(kRowNumber)) columns_.push_back({kRowNumber, false});
    for (const auto& computed :
         asked_.db.texts("SELECT name FROM pragma_table_xinfo(?, 'main') WHERE hidden IN (2,3)", table_))
        reads_computed_column_ |= may_name(words, computed);
}

void RowVersions::prepare(const std::vector<TeamRule>& rules) {
    auto& db = asked_.db;
    std::vector<std::string> names, stored, definitions, marks, shown, recorded;
    for (const auto& column : columns_) {
        recorded.push_back(sql::literal(column.name));
        names.push_back(column.name == kRowNumber ? column.name : sql::ident(column.name));
        stored.push_back("t." + names.back());
        marks.emplace_back("?");
        if (column.name != kRowNumber) definitions.push_back(column_definition(db, table_, column.name));
    }
    for (const auto& rule : rules) shown.push_back(shows_row(rule));

    db.batch(fmt::format("PRAGMA query_only=OFF; DROP TABLE IF EXISTS {0}; CREATE TABLE {0}({1});", kAskedRow,
                         join(definitions, ", ")));
    load_ = db.prepare(fmt::format("SELECT {} FROM {}", join(stored, ", "), row_with_key(table_, key_columns_, "?1")));
    older_ = db.prepare(fmt::format(kOlder, join(recorded, ",")));
    put_ = db.prepare(fmt::format("INSERT INTO {}({}) VALUES({})", kAskedRow, join(names, ", "), join(marks, ", ")));
    // What a computed column held earlier is unknown, so no rule is asked about it.
    if (!reads_computed_column_) judge_ = db.prepare(fmt::format(kJudge, join(shown, ", "), kAskedRow));
}

RowVersions::Shown RowVersions::judgement(const db::Statement& statement, int first) const {
    Shown shown;
    for (std::size_t i = 0; i < rules_; ++i) shown.push_back(statement.integer(first + static_cast<int>(i)) != 0);
    return shown;
}

RowVersions::Change RowVersions::judge(const std::string& row_key, std::int64_t id, const Shown& now) {
    auto found = rows_.find(row_key);
    if (found == rows_.end()) found = rows_.emplace(row_key, load(row_key, now)).first;
    auto& row = found->second;
    while (id >= row.first && id < row.undone) undo_write(row_key, row);
    if (id < row.first) return Change::unseen;
    return row.arrives && id == row.first ? Change::arrival : Change::seen;
}

RowVersions::Row RowVersions::load(const std::string& row_key, const Shown& now) {
    beginning_.reset();
    beginning_.bind_all(table_, row_key, Json(key_columns_));
    beginning_.step();
    Row row{.first = beginning_.integer(0), .undone = 0, .shown = now};
    if (!load_) return row;
    row.undone = std::numeric_limits<std::int64_t>::max();
    load_->reset();
    load_->bind_all(row_key);
    load_->step();
    for (int i = 0; i < std::ssize(columns_); ++i) row.values.push_back(load_->value(i));
    load_->reset();
    return row;
}

// The history has an entry for each column that a statement changed, in the table's order and with successive numbers.
// Between them the row never stood. Between the statements of one write it did, but nobody could read it: where one of
// those states was hidden, the whole write counts as the arrival. Entries of earlier releases have no number of their
// write, and two statements that then look like one are undone together.
void RowVersions::undo_write(const std::string& row_key, Row& row) {
    std::int64_t newest = 0;
    std::optional<std::int64_t> write;
    auto place = order_.end();
    bool changes = false, is_known = true;
    const auto look = [&] {
        if (!std::exchange(changes, false)) return;
        const auto before = is_known ? shown(row.values) : Shown(rules_, false);
        if (!look_alike_(before, row.shown)) {
            row.first = newest;
            row.arrives = true;
        }
        row.shown = before;
    };
    older_->reset();
    older_->bind_all(table_, row_key, row.undone);
    while (older_->step()) {
        const auto id = older_->integer(0);
        const auto column = std::ranges::find(order_, older_->view(2));
        const bool is_update = older_->view(1) == "update", in_write = older_->maybe_integer(3) == write;
        if (newest == 0) {
            newest = id;
            write = older_->maybe_integer(3);
        } else if (!is_update || !in_write || id != row.undone - 1 || column >= place) {
            look();
            if (!in_write || !write) break;
        }
        row.undone = id;
        // With its insertion the row began.
        if (!is_update) break;
        place = column;
        const auto read = std::ranges::find(columns_, older_->view(2), &Column::name);
        changes |= read != columns_.end() || reads_computed_column_;
        // What a computed column held earlier is unknown.
        is_known &= !reads_computed_column_;
        if (read == columns_.end()) continue;
        auto& value = row.values[static_cast<std::size_t>(read - columns_.begin())];
        value = older_->value(4);
        is_known &= !std::holds_alternative<db::Blob>(value) && !(read->keeps_any_type && may_be_a_number(value));
    }
    older_->reset();
    // An index on a damaged page may lack the entry that was asked about.
    if (newest == 0) row.undone = 0;
    look();
}

RowVersions::Shown RowVersions::shown(const std::vector<db::Value>& values) {
    asked_.db.run(fmt::format("DELETE FROM {}", kAskedRow));
    put_->reset();
    for (int i = 0; i < std::ssize(values); ++i) put_->bind(i + 1, values[static_cast<std::size_t>(i)]);
    put_->step();
    put_->reset();
    return judge_->step() ? judgement(*judge_, 0) : Shown(rules_, false);
}

}  // namespace tavro
