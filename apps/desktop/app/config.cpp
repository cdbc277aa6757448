#include "app/config.h"

#include "base/text.h"
#include "base/vendor.h"

namespace tavro::desktop {

bool Config::has_updater() const { return !is_blank(update_key); }

Config build_config() {
    return {.version = "1.38.79",
            .connector_url = std::string(vendor::kHostedMcp),
            .support_address = std::string(vendor::kSupportAddress)};
}

}  // namespace tavro::desktop
