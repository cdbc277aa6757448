#include "mcp/tool.h"

namespace tavro {

Json audited(const ToolCall& call, std::string_view summary, const std::function<Json()>& operation) {
    try {
        Json answer = operation();
        store_audit(call.store, call.person.email, call.tool.name, "ok", summary);
        return answer;
    } catch (...) {
        store_audit(call.store, call.person.email, call.tool.name, "refused", summary);
        throw;
    }
}

}  // namespace tavro
