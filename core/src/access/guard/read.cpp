#include "guard/read.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>

#include "base/text.h"
#include "db/limits.h"
#include "guard/authorizers.h"
#include "guard/errors.h"
#include "guard/statement.h"
#include "policy/hidden_copies.h"
#include "store/dependencies.h"
#include "store/purged_tables.h"
#include "store/versions.h"

namespace tavro {

namespace {

constexpr std::uint64_t kMostRows = 5000;
constexpr std::size_t kCellCharacters = 2000;
// An agent gets each answer twice, as text and as a value, and some clients take no more than 16 MB together.
constexpr std::size_t kAnswerBytes = 6'000'000;

// How a cell ends of which an answer shows only the beginning, and one of which it shows only the size.
constexpr std::string_view kCut = "…", kBlobEnd = " octets>";

std::string shown_blob(std::size_t size) { return fmt::format("<{}{}", size, kBlobEnd); }

// Collects what one answer shows of its cells.
class Cells {
  public:
    Json value(const db::Statement& row, int column) {
        switch (row.type(column)) {
            case SQLITE_BLOB:
                return shown_blob(static_cast<std::size_t>(sqlite3_column_bytes(row.handle(), column)));
            case SQLITE_TEXT:
                return text(row.view(column));
            default: {
                Json number = row.json(column);
                infinite_ = infinite_ || (number.is_null() && !row.is_null(column));
                return number;
            }
        }
    }
    std::string text(std::string_view stored) {
        // One character has at most four bytes, so the rest of a long text need not be looked at.
        std::string shown = clean_utf8(stored.substr(0, 4 * (kCellCharacters + 1)));
        const auto start = first_chars(shown, kCellCharacters);
        if (start.size() == shown.size()) return shown;
        cut_ = true;
        return fmt::format("{}{}", start, kCut);
    }
    bool cut() const { return cut_; }
    bool infinite() const { return infinite_; }

  private:
    bool cut_ = false;
    bool infinite_ = false;
};

using Clock = std::chrono::steady_clock;

// The bytes that a list of cells takes in the answer, or a few more.
std::size_t written_size(const Json& cells) {
    constexpr std::size_t kNumberBytes = 24, kEscapeBytes = 5, kPunctuationBytes = 3;
    const auto is_escaped = [](unsigned char c) { return c < ' ' || c == '"' || c == '\\'; };
    std::size_t size = 0;
    for (const Json& cell : cells) {
        size += kPunctuationBytes;
        size += cell.is_string() ? cell.text().size() + kEscapeBytes * std::ranges::count_if(cell.text(), is_escaped)
                                 : kNumberBytes;
    }
    return size;
}

Json column_names(const db::Statement& statement) {
    Json names = Json::array();
    std::size_t size = 0;
    for (int column = 0; column < statement.columns(); ++column) {
        const auto name = statement.name(column);
        if ((size += name.size()) > kAnswerBytes) throw Error("refused: the names of the columns are too long");
        names.push_back(clean_utf8(name));
    }
    return names;
}

Json answer_of(db::Statement& statement, std::uint64_t cap, Clock::time_point start) {
    Json names = column_names(statement), rows = Json::array();
    auto size = written_size(names);
    Cells cells;
    bool truncated = false;
    while (statement.step()) {
        if ((truncated = rows.size() == cap)) break;
        Json row = Json::array();
        for (int column = 0; column < statement.columns(); ++column) row.push_back(cells.value(statement, column));
        size += written_size(row);
        if ((truncated = size > kAnswerBytes)) break;
        rows.push_back(std::move(row));
    }
    const auto elapsed = Clock::now() - start;
    const auto count = rows.size();
    Json answer = {{"columns", std::move(names)},
                   {"rows", std::move(rows)},
                   {"row_count", count},
                   {"truncated", truncated},
                   {"elapsed_ms", std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count()}};
    if (truncated) {
        answer["note"] = fmt::format(
            "result TRUNCATED at {} rows: there are more (total unknown). Aggregate (COUNT/GROUP BY) or filter rather "
            "than paging by hand.",
            count);
    }
    if (cells.cut()) answer["cells_truncated"] = fmt::format("text cells cut at {} characters", kCellCharacters);
    if (cells.infinite()) answer["cells_infinite"] = "an infinite number is shown as null, since JSON has none";
    return answer;
}

// The answer of at most `cap` rows.
GuardedQuery capped(std::string_view sql, const Json& parameters, std::uint64_t cap, std::stop_token cancel) {
    const auto answer = [cap = std::clamp<std::uint64_t>(cap, 1, kMostRows), start = Clock::now()](auto& statement) {
        return answer_of(statement, cap, start);
    };
    return {.sql = sql, .parameters = parameters, .answer = answer, .cancel = std::move(cancel)};
}

// What a query may be, in the words of the refusal. An EXPLAIN tells how many columns a table has, those too that are
// hidden from the caller.
struct Allowed {
    std::string_view text;
    bool explain;
};
constexpr Allowed kUnderPolicy = {", and EXPLAIN is not available under an access policy", false};
constexpr Allowed kWithHiddenEntries = {" (and PRAGMA table_info), and EXPLAIN is for those who see everything", false};

// The connection's authorizer decides what the query may read.
Json compile_and_run(db::Connection& db, const GuardedQuery& query, const Allowed& allowed) {
    auto statement = db.prepare_only(query.sql);
    if (!statement.read_only() || (!allowed.explain && statement.is_explain())) {
        throw Error(
            fmt::format("refused: reading only allows SELECT / WITH{}. A write goes through `sql_execute` "
                        "('write' right).",
                        allowed.text));
    }
    bind_parameters(statement, query.parameters);
    return query.answer(statement);
}

[[noreturn]] void refuse(const db::Error& error, const std::string& text) {
    if (is_beyond_limits(error)) throw BeyondLimits(text);
    if (is_unfinished(error)) throw Unfinished(text);
    throw Error(text);
}

Json run(db::Connection& db, const GuardedQuery& query, const Allowed& allowed) {
    return db::within_limits(
        db, query.time, [&] { return compile_and_run(db, query, allowed); }, query.cancel);
}

// Even a plain comparison fails on a value that is too large, and it may have met that in a hidden row. Then the query
// runs again without meeting any.
Json run_under_policy(db::Connection& db, const GuardedQuery& query) {
    try {
        return run(db, query, kUnderPolicy);
    } catch (const db::Error& error) {
        if (error.primary_code() != SQLITE_TOOBIG) throw;
    }
    // Until its end, every view of a policy keeps the caller's conditions away from the rows that it hides.
    struct ClosedBarriers {
        sqlite3* const db;
        ~ClosedBarriers() { leave_out(0); }
        void leave_out(unsigned optimizations) const {
            sqlite3_test_control(SQLITE_TESTCTRL_OPTIMIZATIONS, db, optimizations);
        }
    };
    const ClosedBarriers closed{db.handle()};
    closed.leave_out(0x80000000);  // SQLITE_PassBarrier, from third_party/patches
    return run(db, query, kUnderPolicy);
}

Json read_tables(const Caller& caller, db::Connection& db, const GuardedQuery& query) {
    Refusals reasons;
    const auto reader = with_hidden_copies(db, caller.person);
    const auto allows = read_authorizer(reader, missing_source_objects(caller.store), reasons);
    const auto allowed = reader.hidden.empty() ? Allowed{" (and PRAGMA table_info)", true} : kWithHiddenEntries;
    std::vector<std::string> opened;
    const auto judge = [&](const db::Connection::Action& action) {
        if (action.code == SQLITE_SELECT && !action.first.empty()) opened.emplace_back(action.first);
        // SQLite describes a view without asking whether its columns may be read.
        if (action.code == SQLITE_PRAGMA &&
            is_closed_view(*store_reader(caller.store), reader, std::string(action.second))) {
            reasons.push_back({std::string(kHiddenInView)});
            return SQLITE_DENY;
        }
        return allows(action);
    };
    try {
        auto answer = db::authorized(db, judge, [&] { return run(db, query, allowed); });
        // A connector's code gets its answer as a text.
        if (answer.is_object())
            if (const auto behind = behind_their_tables(db, opened)) answer["behind"] = *behind;
        return answer;
    } catch (const db::Error& error) {
        refuse(error, sql_error_reword(db, error, reasons, {Sight::without_policy(reader), query.sql, opened}));
    }
}

}  // namespace

Json shown_value(const db::Value& value) {
    if (const auto* blob = std::get_if<db::Blob>(&value)) return shown_blob(blob->bytes.size());
    if (const auto* text = std::get_if<std::string>(&value)) return Cells().text(*text);
    return db::json_of(value);
}

bool may_be_shortened(const db::Value& value) {
    const auto* text = std::get_if<std::string>(&value);
    return text && (text->ends_with(kCut) || text->ends_with(kBlobEnd));
}

Json sql_guard_read(const Caller& caller, std::string_view sql, const Json& parameters, std::uint64_t cap,
                    std::stop_token cancel) {
    return sql_guard_read(caller, capped(sql, parameters, cap, std::move(cancel)));
}

Json sql_guard_read(const Caller& caller, const GuardedQuery& asked) {
    require_right(caller.person, "read");
    auto query = asked;
    if (!query.cancel.stop_possible()) query.cancel = caller.cancel;
    if (caller.policies().empty()) return read_tables(caller, *store_reader(caller.store), query);
    return PolicyReader(caller).read(query);
}

PolicyReader::PolicyReader(const Caller& caller) : caller_(caller_reader(caller)) {}

Json PolicyReader::read(std::string_view sql, const Json& parameters, std::uint64_t cap, std::stop_token cancel) {
    return read(capped(sql, parameters, cap, std::move(cancel)));
}

Json PolicyReader::read(const GuardedQuery& query) {
    caller_.views->refusals->clear();
    try {
        return run_under_policy(*caller_.db, query);
    } catch (const db::Error& error) {
        throw_passing(*caller_.views->refusals);
        refuse(error, policy_error_text(error, *caller_.views));
    }
}

}  // namespace tavro
