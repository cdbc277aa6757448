#include "mcp/tool.h"

namespace tavro {

Json audited(const ToolCall& call, std::string_view summary, const std::function<Json()>& operation) {
    const auto audit = call.tool.is(Tool::read_only) ? store_audit_read : store_audit;
    try {
        Json answer = operation();
        audit(call.store, call.person.email, call.tool.name, "ok", summary);
        return answer;
    } catch (...) {
        audit(call.store, call.person.email, call.tool.name, "refused", summary);
        throw;
    }
}

}  // namespace tavro
