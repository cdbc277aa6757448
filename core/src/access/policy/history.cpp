#include "policy/history.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/text.h"
#include "db/connection.h"
#include "db/limits.h"
#include "db/sql.h"
#include "policy/effective.h"
#include "policy/row_versions.h"

namespace tavro {

namespace {

constexpr std::string_view kChanges = R"(
    SELECT id, at, actor, row_key, op, column_name, old, new, import_id FROM main._tavro_history
    WHERE {} AND json_valid(row_key) ORDER BY id DESC)";

// The positions of the columns that kChanges selects, and of the first that kJudgedChanges adds.
enum Field { kId, kAt, kActor, kRowKey, kOp, kColumn, kOld, kNew, kWrite, kShown };

// Adds a column for each rule, which tells whether it shows the row of the change as that stands now. The history's
// rows and columns get names with a blank, because a row condition may name any table and column that a person can
// make. The name of the second clause makes SQLite read the conditions' names as it does in a policy's views
// (third_party/patches).
constexpr std::string_view kJudgedChanges = R"(
    WITH "h changes"("h id", "h at", "h actor", "h key", "h op", "h column", "h old", "h new", "h write") AS ({}),
    _tp_changes AS (SELECT "h changes".*, {} FROM "h changes")
    SELECT * FROM _tp_changes ORDER BY "h id" DESC)";

// The masks to apply in turn; absent for a hidden column.
using ColumnMasks = std::optional<std::vector<Mask>>;

std::string judged_changes(const std::string& changes, const std::string& table, const std::vector<std::string>& keys,
                           const std::vector<TeamRule>& rules) {
    const auto row = row_with_key(table, keys, R"("h changes"."h key")");
    std::vector<std::string> shown;
    // Rows whose key holds a NULL may share it, and then a change can be that of any of them.
    for (const auto& rule : rules) shown.push_back(fmt::format("(SELECT min({}) FROM {})", shows_row(rule), row));
    return fmt::format(kJudgedChanges, changes, join(shown, ", "));
}

// Shows the changes of one table to one person.
class HistoryReader {
  public:
    HistoryReader(db::Connection& db, const Person& person, const EffectivePolicy& policy, const std::string& table)
        : db_(db),
          person_(person),
          policy_(policy),
          table_(table),
          columns_(sql::table_columns(db, table)),
          keys_(sql::primary_key(columns_)),
          rules_(policy.team_rules(table)),
          client_rule_(policy.client ? policy.client->spec.find(table) : nullptr),
          versions_(db, table, keys_, rules_) {}

    // The pieces follow one another.
    void read(const HistoryPiece& piece, const TakeChange& take) {
        if (!changes_) select_changes_before(piece);
        while (has_next(piece.from)) {
            next_ = Next::unread;
            auto change = shown_change(*changes_);
            if (change && !take(changes_->integer(kId), [&] { return std::move(*change); })) return;
        }
    }

  private:
    // One statement reads the changes of all pieces, so that what the rules look up is looked up once.
    void select_changes_before(const HistoryPiece& first) {
        const HistoryPiece all{first.request, 0, first.before};
        changes_ = prepare(fmt::format(kChanges, all.condition()));
        all.bind(*changes_);
    }

    bool has_next(std::int64_t from) {
        if (next_ == Next::unread) next_ = changes_->step() ? Next::read : Next::none;
        return next_ == Next::read && changes_->integer(kId) >= from;
    }

    db::Statement prepare(const std::string& changes) {
        if (rules_.empty()) return db_.prepare(changes);
        try {
            return db_.prepare(judged_changes(changes, table_, keys_, rules_));
        } catch (const db::Error& error) {
            // An interruption or a damaged page is no fault of the policy's SQL.
            if (error.primary_code() != SQLITE_ERROR) throw;
            throw Error("policy: " + error.message());
        }
    }

    // A new row with the key of a deleted one is another row, and seeing it gives no right to the old one's changes. So
    // is one that was given the key of a row that now has another.
    bool is_of_an_earlier_row(const db::Statement& row) {
        const auto [found, is_new] = beginnings_.try_emplace(row.text(kRowKey));
        if (is_new) {
            found->second = db_.find<std::int64_t>(
                                   "SELECT max(id + (op='delete')) FROM main._tavro_history WHERE table_name=? AND "
                                   "row_key=? AND (op IN ('insert','delete') OR column_name IN "
                                   "(SELECT value FROM json_each(?)))",
                                   table_, found->first, Json(keys_))
                                .value_or(0);
        }
        return row.integer(kId) < found->second;
    }

    std::optional<Json> shown_change(db::Statement& row) {
        RowVersions::Shown now;
        if (!rules_.empty()) {
            now = versions_.judgement(row, kShown);
            if (!shows(now) || is_of_an_earlier_row(row)) return std::nullopt;
        }
        const auto& version = versions_.around(row.text(kRowKey), row.integer(kId), now);
        const auto op = row.text(kOp);
        Json column = row.json(kColumn);
        Json before, after;
        if (op == "update") {
            if (!column.is_string()) return std::nullopt;
            const auto old_masks = column_masks(version.before, row.text(kColumn));
            const auto new_masks = column_masks(version.after, row.text(kColumn));
            if (!old_masks && !new_masks) return std::nullopt;
            before = masked_text(old_masks, row.text(kColumn), row.maybe_text(kOld));
            after = masked_text(new_masks, row.text(kColumn), row.maybe_text(kNew));
            // Whoever writes a guess into a masked column must not read here whether it was already the stored value.
            const bool is_plain = old_masks && new_masks && old_masks->empty() && new_masks->empty();
            if (!is_plain && before == after) return std::nullopt;
        } else if (op == "insert" || op == "delete") {
            if (!rules_.empty() && !shows(version.before) && !shows(version.after)) return std::nullopt;
            column = nullptr;
            before = masked_row(version.before, row.view(kOld));
            after = masked_row(version.after, row.view(kNew));
        } else {
            return std::nullopt;
        }
        return Json{{"at", row.json(kAt)},
                    {"actor", row.json(kActor)},
                    {"row_key", masked_key(row, shows(version.after) ? version.after : version.before)},
                    {"op", op},
                    {"column", column},
                    {"old", std::move(before)},
                    {"new", std::move(after)},
                    {"write", row.json(kWrite)}};
    }

    static bool shows(const RowVersions::Shown& rules) { return std::ranges::find(rules, true) != rules.end(); }

    ColumnMasks column_masks(const RowVersions::Shown& shown, const std::string& column) const {
        const auto& columns = policy_.tables.at(table_);
        if (person_.hides_column(table_, column) || std::ranges::find(columns, column) == columns.end())
            return std::nullopt;
        auto masks = policy_.teams.empty() ? ColumnMasks(std::in_place) : team_masks(shown, column);
        if (!masks || !client_rule_) return masks;

        const auto rule = client_rule_->columns.find(column);
        if (rule == client_rule_->columns.end()) return client_rule_->unlisted_columns_hidden ? std::nullopt : masks;
        if (rule->second.treatment == ColumnRule::Treatment::hide) return std::nullopt;
        masks->push_back(rule->second.mask);
        return masks;
    }

    // Of the teams that see the row, one that allows the column decides, else the first that masks it, as in the
    // table's view.
    ColumnMasks team_masks(const RowVersions::Shown& shown, const std::string& column) const {
        ColumnMasks masks;
        for (std::size_t i = 0; i < rules_.size(); ++i) {
            const auto* rule = shown[i] ? rules_[i].column(column) : nullptr;
            if (!rule) continue;
            if (rule->treatment == ColumnRule::Treatment::allow) return std::vector<Mask>{};
            if (!masks) masks = {rule->mask};
        }
        return masks;
    }

    // A mask gets the value that the column held, as it does in the table's view.
    Json masked(const std::vector<Mask>& masks, db::Value value) {
        for (const auto& mask : masks) value = mask_value(mask, value);
        return db::json_of(value);
    }

    db::Value mask_value(const Mask& mask, const db::Value& value) {
        try {
            auto statement = db_.prepare("SELECT " + mask_call(mask, "?"));
            statement.bind(1, value);
            return statement.step() ? statement.value(0) : nullptr;
        } catch (const db::Error&) {
            // The change is shown without the value that its mask could not make.
            return nullptr;
        }
    }

    Json masked_text(const ColumnMasks& masks, std::string_view name, const std::optional<std::string>& text) {
        if (!masks || !text) return nullptr;
        if (masks->empty()) return *text;
        const auto column = std::ranges::find(columns_, name, &sql::Column::name);
        return masked(*masks, recorded_value(*text, column == columns_.end() ? "" : column->type));
    }

    Json masked_member(const std::vector<Mask>& masks, const Json& value) {
        if (value.is_null()) return nullptr;
        if (masks.empty()) return bare_text(value);
        // SQLite writes some real numbers with more digits than they need.
        return masked(masks, value.is_number_float() ? db::Value(value.get<double>()) : db::value_of(value));
    }

    Json masked_row(const RowVersions::Shown& rules, std::string_view text) {
        const auto stored = parse_json(text);
        if (!stored || !stored->is_object()) return nullptr;
        Json shown = Json::object();
        for (const auto& [name, value] : stored->items())
            if (const auto masks = column_masks(rules, name)) shown[name] = masked_member(*masks, value);
        return shown;
    }

    // The key stays as it is stored unless a part of it is hidden or masked. A rowid tells nothing of a column.
    Json masked_key(const db::Statement& row, const RowVersions::Shown& shown) {
        auto key = parse_json(row.view(kRowKey)).value_or(nullptr);
        if (!key.is_array() || key.size() != std::max<std::size_t>(keys_.size(), 1)) return nullptr;
        bool changed = false;
        for (std::size_t i = 0; i < keys_.size(); ++i) {
            const auto masks = column_masks(shown, keys_[i]);
            if (masks && masks->empty()) continue;
            key[i] = masks ? masked_member(*masks, key[i]) : Json(nullptr);
            changed = true;
        }
        return changed ? json_text(key) : row.text(kRowKey);
    }

    db::Connection& db_;
    const Person& person_;
    const EffectivePolicy& policy_;
    const std::string& table_;
    const std::vector<sql::Column> columns_;
    const std::vector<std::string> keys_;
    const std::vector<TeamRule> rules_;
    const TableRule* client_rule_;
    RowVersions versions_;
    std::optional<db::Statement> changes_;  // newest first
    enum class Next { unread, read, none } next_ = Next::unread;
    // The first change of each row that has its key now.
    std::map<std::string, std::int64_t> beginnings_;
};

}  // namespace

db::Value recorded_value(std::string text, std::string_view type) {
    if (type == "INTEGER") {
        if (const auto whole = parse_integer(text)) return *whole;
    } else if (type == "REAL") {
        if (const auto number = parse_number(text)) return *number;
    }
    return text;
}

std::optional<Json> table_history_masked(const Caller& caller, const HistoryRequest& request) {
    const auto& policy = caller.policy();
    if (!policy.applies()) return std::nullopt;
    if (caller.person.hides_table(request.table) || !policy.shows_table(request.table))
        throw Error(fmt::format("table '{}' unknown.", request.table));

    auto reader = reader_with_policy_functions(caller.store, caller.person.email);
    HistoryReader history(*reader, caller.person, policy, request.table);
    auto page = history_page(caller, *reader, request,
                             [&](const HistoryPiece& piece, const TakeChange& take) { history.read(piece, take); });
    page["policy"] = policy.labels;
    return page;
}

}  // namespace tavro
