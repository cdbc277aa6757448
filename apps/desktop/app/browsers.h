#pragma once

#include <string_view>

#include "app/platform.h"
#include "base/json.h"

namespace tavro::desktop {

// Fails for an id that is not in the table of supported browsers.
const Browser& browser_by_id(std::string_view id);

// The supported browsers on this machine, each with its `id`, its `name` and its `icon`, which is a data address or
// null.
Json installed_browsers(const Platform& platform);

}  // namespace tavro::desktop
