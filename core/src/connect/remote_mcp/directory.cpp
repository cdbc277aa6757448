#include "remote_mcp/directory.h"

#include "remote_mcp/probe.h"

namespace tavro {

Json McpDirectory::search(std::string_view words, const std::optional<std::string>& cursor) {
    if (!cursor) refresher_.refresh(store_);
    return search_mcp_catalog(store_, words, cursor.value_or(""));
}

std::string McpDirectory::kind_of(const std::string& address) {
    return probe_mcp_server({http_, stop_}, notes_, store_, address).kind;
}

}  // namespace tavro
