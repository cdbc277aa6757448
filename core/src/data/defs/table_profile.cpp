#include "defs/table_profile.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/thread_time.h"
#include "catalog/visible.h"
#include "db/limits.h"
#include "db/sql.h"
#include "defs/column_tallies.h"
#include "guard/errors.h"
#include "guard/read.h"
#include "guard/row_count.h"

namespace tavro {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds, std::chrono::nanoseconds;

// Counts time as the limits of SQL do: what the thread computes, or a part of what it waits, so that a busy machine
// leaves out no column that a quiet one would tell.
class TimeLeft {
  public:
    explicit TimeLeft(nanoseconds time) : time_(time) {}

    nanoseconds now() const {
        return time_ - std::max<nanoseconds>(thread_time() - computed_, (Clock::now() - begin_) / db::kLongestWait);
    }
    bool none() const { return now() <= nanoseconds(0); }

  private:
    const nanoseconds time_;
    const nanoseconds computed_ = thread_time();
    const Clock::time_point begin_ = Clock::now();
};

// Tells of how many columns the figures will be known in time.
class Pace {
  public:
    Pace(std::int64_t rows, const TimeLeft& time) : rows_(rows), time_(time) {}

    std::size_t affordable(std::size_t columns, std::int64_t taken) {
        constexpr milliseconds kLook{100};
        const auto left = time_.now();
        const auto used = left_ - left;
        if (used < kLook) return columns;
        const auto needed = used * (static_cast<double>(rows_ - taken) / (taken - taken_));
        left_ = left;
        taken_ = taken;
        if (needed <= left) return columns;
        return std::min(columns - 1, static_cast<std::size_t>(std::max(0.0, columns * (left / needed))));
    }

  private:
    const std::int64_t rows_;
    const TimeLeft& time_;
    nanoseconds left_ = time_.now();
    std::int64_t taken_ = 0;
};

class Profile {
  public:
    Profile(const Caller& caller, const std::string& table, milliseconds time)
        : caller_(caller), table_(table), time_(time), left_(time) {
        for (auto& field : visible_columns(*store_reader(caller.store), caller.sight(), table))
            columns_.push_back({std::move(field)});
    }

    Json answer() {
        read_table();
        Json told = Json::array(), unavailable = Json::array();
        for (auto& column : columns_) {
            const auto why = column.refused ? read_alone(column) : kNoTime;
            if (column.figures.is_null()) {
                unavailable.push_back({{"column", column.field.name}, {"why", why}});
                continue;
            }
            told.push_back({{"column", column.field.name}, {"type", column.field.type}});
            told.back().update(column.figures);
        }
        return {{"table", table_},
                {"rows", std::move(rows_)},
                {"columns", std::move(told)},
                {"unavailable", std::move(unavailable)}};
    }

  private:
    struct Column {
        VisibleField field;
        Json figures = {};  // null until they are known
        bool refused = false;
    };
    using Columns = std::span<Column>;

    static constexpr const char* kNoTime = "no time was left for it: ask with `sql_query`, for this column alone";

    std::string selection(Columns columns) const {
        std::vector<std::string> names;
        for (const auto& column : columns) names.push_back(column.field.name);
        return fmt::format("SELECT {} FROM {}", sql::idents(names), sql::ident(table_));
    }

    // Reads the columns together, and then, as far as time is left, one by one those that this did not tell. As long as
    // the count stands at its row, its connection goes on reading the table as it was counted.
    void read_table() try {
        const auto read = [&](db::Statement& count) {
            count.step();
            rows_ = count.integer(0);
            auto* connection = sqlite3_db_handle(count.handle());
            tell(columns_, connection);
            for (auto& column : columns_)
                if (column.figures.is_null() && !left_.none()) column.refused = !tell({&column, 1}, connection);
            return Json();
        };
        const auto count = "SELECT count(*) FROM " + sql::ident(table_);
        sql_guard_read(caller_, {.sql = count, .parameters = Json::array(), .answer = read, .time = time_});
    } catch (const BeyondLimits&) {
        // Of a table that is too large to be counted, some of the rows may be.
        rows_ = count_rows(caller_, table_).told();
    }

    // False where a column cannot be read for another reason than the time.
    bool tell(Columns columns, sqlite3* connection) try {
        auto rows = db::Statement::only(connection, selection(columns));
        tally(rows, columns);
        return true;
    } catch (const db::Error& error) {
        // What is interrupted before its time was cancelled, or the server stops.
        if (error.primary_code() == SQLITE_INTERRUPT && !left_.none()) throw;
        return left_.none();
    }

    // Gives why the column cannot be read, in the guard's words.
    std::string read_alone(Column& column) try {
        const auto read = [&](db::Statement& rows) {
            tally(rows, {&column, 1});
            return Json();
        };
        const auto sql = selection({&column, 1});
        const auto left = std::chrono::ceil<milliseconds>(left_.now());
        sql_guard_read(caller_, {.sql = sql, .parameters = Json::array(), .answer = read, .time = left});
        return kNoTime;
    } catch (const Error& error) {
        return left_.none() ? kNoTime : error.what();
    }

    void tally(db::Statement& rows, Columns columns) {
        const auto expected = rows_.get<std::int64_t>();
        Pace pace(expected, left_);
        auto figures = tally_columns(
            rows, expected, [&](std::size_t number, std::int64_t taken) { return pace.affordable(number, taken); });
        for (std::size_t i = 0; i < figures.size(); ++i) columns[i].figures = std::move(figures[i]);
    }

    const Caller& caller_;
    const std::string& table_;
    const milliseconds time_;
    const TimeLeft left_;
    std::vector<Column> columns_;
    Json rows_;
};

}  // namespace

Json table_profile(const Caller& caller, const std::string& table, std::chrono::seconds time) {
    require_right(caller.person, "read");
    return Profile(caller, table, time).answer();
}

}  // namespace tavro
