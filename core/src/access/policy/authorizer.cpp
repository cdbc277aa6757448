#include "policy/authorizer.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "policy/functions.h"

namespace tavro {

namespace {

// One action of a statement, with its names as they are compared.
class Judge {
  public:
    Judge(const PolicyGuard& guard, const db::Connection::Action& action)
        : guard_(guard),
          action_(action),
          name_(ascii_lower(action.first)),
          by_policy_(action.accessor.starts_with(guard.prefix)) {}

    int answer() const {
        if (tried() && !by_policy_ && !action_.accessor.empty()) return deny_view(action_.accessor);
        switch (action_.code) {
            case SQLITE_SELECT:
                return action_.first.empty() ? SQLITE_OK : read();
            case SQLITE_READ:
                // SQLite names a table again of which no column is taken, but no longer the view that reads it.
                return action_.second.empty() && is_in_main() ? SQLITE_OK : read();
            case SQLITE_FUNCTION:
                return function();
                // An order tells how the values compare by which rows are sorted, and a LIMIT shows the first ones. SQL
                // that runs for a caller on a connection without an authorizer therefore names an order itself.
                // (SameAnswers.*)
            case db::Connection::kOrder:
                return !name_.empty() && guard_.shows_order(name_, action_.second) ? SQLITE_OK : SQLITE_DENY;
            case SQLITE_RECURSIVE:
                if (tried()) return deny("recursive queries are not allowed in a policy");
                return SQLITE_OK;
            default:
                return deny(
                    "this connection is read-only (SELECT only) and the schema is not readable under an access policy");
        }
    }

  private:
    bool tried() const { return guard_.sql == PolicySql::tried; }

    int deny(std::string reason) const {
        guard_.refusals->push_back({.text = std::move(reason), .lies_in_view = !action_.accessor.empty()});
        return SQLITE_DENY;
    }

    // What a rule decides must not depend on the other policies of whoever reads, nor on a view that anybody who may
    // define views can change.
    int deny_view(std::string_view view) const {
        if (!guard_.base_tables.contains(ascii_lower(view)))
            return deny(fmt::format("a policy reads the workspace's own tables, not '{}'", view));
        return deny(fmt::format("reads the governed view '{0}': write main.{0} to read the base table", view));
    }

    int read() const {
        if (name_.starts_with("sqlite_") || name_.starts_with("pragma_"))
            return deny("the schema is not readable under an access policy");
        return is_in_main() ? read_base_table() : read_view();
    }

    // SQLite names no database when a statement takes no column of a table and does not name one itself.
    bool is_in_main() const {
        if (!action_.database.empty()) return ascii_iequals(action_.database, "main");
        return action_.second.empty() && guard_.bare_names.contains(name_);
    }

    int read_base_table() const {
        if (by_policy_ && guard_.base_tables.contains(name_)) return SQLITE_OK;
        if (!tried() && is_json_function()) return SQLITE_OK;
        if (by_policy_) return deny_view(action_.first);
        if (const auto checked = guard_.being_checked.find(name_); checked != guard_.being_checked.end()) {
            guard_.refusals->push_back({.text = checked->second, .passes = true});
            return SQLITE_DENY;
        }
        return deny(fmt::format(
            "'{}' is not available under your access policy (it is not part of what you may read, or it can only be read through the policy)",
            action_.first));
    }

    // These read nothing but the values that they are given. People may have a table of the same name.
    bool is_json_function() const {
        return (name_ == "json_each" || name_ == "json_tree") && !guard_.base_tables.contains(name_) &&
               !guard_.bare_names.contains(name_);
    }

    int read_view() const {
        const bool is_of_policy = name_.starts_with(guard_.prefix);
        if (is_of_policy && !tried() && action_.accessor.empty() && !action_.second.empty())
            return deny("this object is not available");
        return by_policy_ && !is_of_policy ? deny_view(action_.first) : SQLITE_OK;
    }

    int function() const {
        switch (rule_for_function(action_.second, by_policy_, tried())) {
            case FunctionRule::allowed:
                break;
            case FunctionRule::unavailable:
                return deny("this function is not available in a query");
            case FunctionRule::not_in_closed_set:
                return deny(fmt::format("the function '{}' is not in the closed set of a policy", action_.second));
        }
        return SQLITE_OK;
    }

    const PolicyGuard& guard_;
    const db::Connection::Action& action_;
    const std::string name_;
    const bool by_policy_;
};

}  // namespace

void throw_passing(const Refusals& refusals) {
    const auto passing = std::ranges::find_if(refusals, &Refusal::passes);
    if (passing != refusals.end()) throw Unfinished(passing->text);
}

db::Connection::Authorizer policy_authorizer(PolicyGuard guard) {
    return [guard = std::make_shared<const PolicyGuard>(std::move(guard))](const db::Connection::Action& action) {
        return Judge(*guard, action).answer();
    };
}

}  // namespace tavro
