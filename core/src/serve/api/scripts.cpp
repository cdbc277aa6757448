/*
 * Lists the packs and transforms of a workspace and switches them on or off. Each switch goes
 * through `decision`, which supplies the person in whose name the change is made.
 */
#include "api/scripts.h"

#include "api/decision.h"
#include "transforms/packs.h"
#include "transforms/transforms.h"

namespace tavro::api {

Answer pack_list(WorkspaceCall& call) { return packs_console_list(call.caller); }

Answer pack_switch(WorkspaceCall& call) {
    const bool enabled = call.body.flag("enabled");
    return decision(call, enabled ? "console_extension_enable" : "console_extension_pause", [&](const Caller& decider) {
        return pack_set(decider, call.path[0], enabled, call.body.texts("hooks"));
    });
}

Answer transform_list(WorkspaceCall& call) { return transforms_console_list(call.caller); }

Answer transform_switch(WorkspaceCall& call) {
    const bool enabled = call.body.flag("enabled");
    return decision(call, enabled ? "console_transform_enable" : "console_transform_pause", [&](const Caller& decider) {
        // `hash` may be left out and then arrives as no value, not as an empty text.
        return transform_set(decider, call.path[0], enabled, call.body.maybe_text("hash"));
    });
}

}  // namespace tavro::api
