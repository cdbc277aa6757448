#include "defs/visible_definitions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/limits.h"
#include "db/sql.h"
#include "defs/questions.h"
#include "guard/errors.h"
#include "policy/hidden_copies.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

std::string read_of(std::string_view view) { return "SELECT * FROM " + sql::ident(view); }

db::Statement compile(db::Connection& db, std::string_view sql) {
    return db::within_limits(db, db::kQueryTime, [&] { return db.prepare(sql); });
}

CallerReader reader_of(const Caller& caller) {
    return caller.policy().applies() ? caller_reader(caller) : CallerReader{store_reader(caller.store), {}};
}

// Whether the caller defined the view themselves, and not through an agent client that may see more.
bool is_own_view(db::Connection& db, const Caller& caller, std::string_view name) {
    for (auto& row :
         db.query("SELECT defined_by, defined_through FROM _tavro_tables WHERE name=? AND kind='view'", name))
        return row.view(0) == caller.person.email && (!caller.policy().client || row.view(1) == caller.person.client);
    return false;
}

}  // namespace

VisibleDefinitions::VisibleDefinitions(const Caller& caller)
    : caller_(caller),
      sight_(caller.sight()),
      person_(with_hidden_copies(*store_reader(caller.store), caller.person)),
      bound_(caller.policy().applies()),
      reader_(reader_of(caller)) {
    if (!bound_ && !person_.hidden.empty()) reader_.db->set_authorizer(read_authorizer(person_, {}, reasons_));
}

db::Statement VisibleDefinitions::compile(std::string_view sql) {
    if (reader_.views) reader_.views->refusals->clear();
    try {
        return tavro::compile(*reader_.db, sql);
    } catch (const db::Error&) {
        if (reader_.views) throw_passing(*reader_.views->refusals);
        throw;
    }
}

bool VisibleDefinitions::contains(std::string_view sql) {
    if (sight_.sees_everything()) return true;
    try {
        compile(sql);
        return true;
    } catch (const db::LimitError&) {
        // Nobody knows what the rest of it reads, so it counts as hidden.
        return false;
    } catch (const db::Error& error) {
        return !bound_ && !is_refused(error) && !names_hidden(sql);
    }
}

bool VisibleDefinitions::names_hidden(std::string_view sql) const {
    auto db = store_reader(caller_.store);
    return std::ranges::any_of(with_recorded_sources(*db, sql::words(sql)), [&](const auto& name) {
        return hides_part_of(person_, name) || (sql::table_exists(*db, name) && !sight_.sees_every_column(name));
    });
}

bool VisibleDefinitions::contains_view(std::string_view name) { return contains(read_of(name)); }

std::optional<std::vector<std::string>> VisibleDefinitions::columns_of_view(std::string_view name) {
    try {
        const auto statement = compile(read_of(name));
        std::vector<std::string> columns;
        for (int i = 0; i < statement.columns(); ++i) columns.push_back(statement.name(i));
        return columns;
    } catch (const db::Error&) {
        return std::nullopt;
    }
}

bool VisibleDefinitions::contains_definition(const Definition& definition) {
    const auto sql = sql_of(*store_reader(caller_.store), definition);
    return sql && contains(*sql);
}

bool VisibleDefinitions::hides_view(std::string_view name) {
    return hides(read_of(name)) && !is_own_view(*store_reader(caller_.store), caller_, name);
}

bool VisibleDefinitions::hides(std::string_view sql) {
    if (contains(sql)) return false;
    if (!bound_) return true;
    auto db = store_reader(caller_.store);
    try {
        tavro::compile(*db, sql);
        return true;
    } catch (const db::LimitError&) {
        return true;
    } catch (const db::Error&) {
        // Nobody can read it now. That must not open what rests on a hidden table to whoever did not see it before.
        return names_hidden(sql);
    }
}

std::optional<std::string> sql_of(db::Connection& db, const Definition& definition) {
    if (definition.is_view()) return read_of(definition.name);
    if (definition.kind == "check")
        return db.find<std::string>("SELECT sql FROM _tavro_checks WHERE name=?", definition.name);
    const auto question = find_question(db, definition.name);
    return question ? std::optional(question_reads(*question)) : std::nullopt;
}

bool reads_all_in_full(db::Connection& db, const Sight& sight, const std::string& sql) {
    return std::ranges::all_of(columns_read(db, sql), [&](const auto& read) {
        const auto& [table, column] = read;
        // The names of views and of common table expressions are in the list too. Without a column only the rows count.
        return !sql::table_exists(db, table) || (sight.sees(table) && sight.sees_every_row(table) &&
                                                 (column.empty() || sight.sees_every_value(table, column)));
    });
}

void refuse_view_of_others(db::Connection& db, const Caller& caller, std::string_view name) {
    const bool exists = db.count("SELECT count(*) FROM _tavro_tables WHERE name=? AND kind='view'", name) > 0;
    if (exists && !caller.sees_everything() && !is_own_view(db, caller, name)) {
        throw Error(fmt::format(
            "'{}' was defined by somebody who may see more than you do here: only your own views are yours to "
            "change. Define one under another name",
            name));
    }
}

std::optional<TableOwnership> seen_object(db::Connection& db, const Sight& sight, VisibleDefinitions& visible,
                                          std::string_view name) {
    auto found = table_ownership(db, name);
    return found && (found->kind == "view" ? !visible.hides_view(name) : sight.sees(name)) ? found : std::nullopt;
}

}  // namespace tavro
