#pragma once

#include "api/route.h"

// Where people review access policies and decide on them.
namespace tavro::api {

Answer policies(RouteCall& call);
Answer policy_review(RouteCall& call);
Answer policy_decision(RouteCall& call);

}  // namespace tavro::api
