#include "api/scripts.h"

#include "api/decision.h"
#include "transforms/packs.h"
#include "transforms/transforms.h"

namespace tavro::api {

Answer pack_list(RouteCall& call) { return packs_console_list(*call.store); }

Answer pack_switch(RouteCall& call) {
    const bool enabled = call.body.flag("enabled");
    return decision(call, enabled ? "console_extension_enable" : "console_extension_pause", [&](const auto& by) {
        return pack_set(*call.store, call.path[0], enabled, call.body.texts("hooks"), by);
    });
}

Answer transform_list(RouteCall& call) { return transforms_console_list(*call.store); }

Answer transform_switch(RouteCall& call) {
    const bool enabled = call.body.flag("enabled");
    return decision(call, enabled ? "console_transform_enable" : "console_transform_pause", [&](const auto& by) {
        require_unbound(call.reader(*call.store));
        return transform_set(*call.store, call.path[0], enabled, by, call.body.maybe_text("hash"));
    });
}

}  // namespace tavro::api
