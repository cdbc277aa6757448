#pragma once

#include "api/route.h"

// The routes by which a person enables write-back and settles outbox entries.
namespace tavro::api {

Answer writeback_page(RouteCall& call);
Answer writeback_switch(RouteCall& call);
Answer outbox_action(RouteCall& call);

}  // namespace tavro::api
