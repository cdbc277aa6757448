#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> site_learn_tools() {
    using enum Tool::Trait;
    return {
        {"site_learn_start", destructive | open_world, "Learn a connector from a site", "schema"},
        {"site_learn_status", read_only, "Follow the demonstration", "schema"},
        {"site_learn_calls", read_only, "List the site's exchanges", "schema"},
        {"site_learn_call", read_only, "Read one exchange", "schema"},
        {"site_learn_note", none, "Show what you understood", "schema"},
        {"site_learn_try", destructive | open_world, "Try a read call in the browser", "schema"},
        {"site_learn_stop", none, "Stop learning", "schema"},
    };
}

}  // namespace tavro
