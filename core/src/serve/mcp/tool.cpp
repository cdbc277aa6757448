#include "mcp/tool.h"

#include "connections/connections.h"

namespace tavro {

void audit_call(const ToolCall& call, bool succeeded, std::string_view summary) {
    // A tool that only reads must not wait for the writer.
    const auto audit = call.tool.is(Tool::read_only) ? record_audit_of_read : record_audit;
    audit(call.caller.store, call.caller.person.email, call.tool.name, succeeded ? "ok" : "refused", summary);
}

std::string connection_argument(const ToolCall& call) {
    return resolve_connection(*store_reader(call.caller.store), call.args.text("connector"),
                              call.args.text("connection"));
}

}  // namespace tavro
