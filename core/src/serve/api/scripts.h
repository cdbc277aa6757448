#pragma once

#include "api/route.h"

// What a person allows to run in a workspace: built-in packs and the transforms that agents wrote.
namespace tavro::api {

Answer pack_list(RouteCall& call);
Answer pack_switch(RouteCall& call);

Answer transform_list(RouteCall& call);
Answer transform_switch(RouteCall& call);

}  // namespace tavro::api
