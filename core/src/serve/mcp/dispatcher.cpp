#include "mcp/dispatcher.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include "base/error.h"
#include "base/text.h"
#include "db/memory.h"
#include "db/sql.h"
#include "guide/guide.h"
#include "mcp/arguments.h"
#include "policy/effective.h"

namespace tavro {
namespace {

Caller acting_caller(ServerState& server, const Sender& sender) {
    Store& store = server.registry.workspace(sender.workspace);
    Person person = person_touch(store, sender.identity, server.rights_of_newcomers(store));
    person.client = sender.client;
    return {store, std::move(person), sender.cancel};
}

void audit_policies(const ToolCall& call, bool succeeded) try {
    const auto policies = policy_labels(call.caller.policies());
    if (!policies.empty()) audit_call(call, succeeded, "policy " + join(policies, ","));
} catch (const std::exception& error) {
    spdlog::warn("a call of {} is not recorded with its policies: {}", call.tool.name, error.what());
}

// Where the change itself begins, after what a WITH prepares.
std::size_t start_of_change(std::string_view sql) {
    const auto code = sql::code_of(sql);
    int depth = 0;
    for (std::string_view rest = code; !rest.empty();) {
        const auto word = sql::leading_word(rest);
        const auto is = [&](std::string_view verb) { return ascii_iequals(word, verb); };
        // Unlike the other words, REPLACE may also be a name.
        const bool changes = is("insert") || is("update") || is("delete") ||
                             (is("replace") && ascii_iequals(sql::leading_word(trim(rest.substr(7))), "into"));
        if (depth == 0 && changes) return code.size() - rest.size();
        if (rest.front() == '(') ++depth;
        if (rest.front() == ')') --depth;
        rest.remove_prefix(std::max<std::size_t>(word.size(), 1));
    }
    return 0;
}

// The change with its table comes first, because the audit keeps only the beginning.
std::string audited_sql(std::string_view sql) {
    const auto start = start_of_change(sql);
    return std::string(trim(sql::without_values(sql.substr(start)) + ' ' + sql::without_values(sql.substr(0, start))));
}

Json run_handler(ToolCall& call) {
    const Tool& tool = call.tool;
    const auto record = [&](bool succeeded) {
        if (tool.audited.empty() || (succeeded && tool.is(Tool::self_audited))) return;
        const auto subject = call.args.text(tool.audited);
        audit_call(call, succeeded, tool.audited == "sql" ? audited_sql(subject) : subject);
    };
    try {
        if (tool.right != kForEverybody) require_right(call.caller.person, tool.right);
        Json answer = tool.handler(call);
        record(true);
        return answer;
    } catch (...) {
        record(false);
        throw;
    }
}

// What follows a call in other parts of the system. None of it throws, so none of it changes the call's result.
void follow_up(const ToolCall& call, bool succeeded) {
    const Tool& tool = call.tool;
    if (succeeded && !tool.is(Tool::read_only)) call.server.indexers.nudge(call.caller.store);
    if (tool.is(Tool::audit_policy)) audit_policies(call, succeeded);
}

}  // namespace

ToolOutcome ToolDispatcher::run(const Sender& sender, const std::string& tool, Json arguments) const {
    try {
        return {.answer = run_in_workspace(sender, tool, arguments), .refusal = std::nullopt};
    } catch (const Error& error) {
        return {.answer = nullptr, .refusal = error.what()};
    } catch (const std::exception& error) {
        spdlog::error("tool {}: {}", tool, error.what());
        return {.answer = nullptr, .refusal = "internal server error"};
    }
}

Json ToolDispatcher::run_in_workspace(const Sender& sender, const std::string& name, Json& arguments) const {
    const Caller caller = acting_caller(server_, sender);
    const db::WorkFor person(caller.person.email);
    const auto require_why = [&] {
        if (server_.why_required()) check_why(JsonView(arguments).text("why"));
    };

    const Tool* tool = catalog_.find(name);
    if (!tool) {
        require_why();
        throw Error(fmt::format("tool '{}' unknown in the core (tools: {})", name, catalog_.names()));
    }
    // A connection that merely closes ends only what reads.
    const auto& unawaited = tool->is(Tool::read_only) ? sender.cancel : sender.given_up;
    // Nobody works for a client that left while the call had no thread.
    if (unawaited.stop_requested()) throw Error("cancelled");
    const CancelFlag cancel(server_.stop.token(), unawaited);
    ToolCall call{*tool, catalog_, services_, caller, cancel.token(), arguments};
    try {
        require_why();
        check_arguments(catalog_.properties(*tool), arguments);
        Json result = run_handler(call);
        follow_up(call, true);
        return result;
    } catch (...) {
        follow_up(call, false);
        throw;
    }
}

}  // namespace tavro
