#pragma once

#include "api/route.h"

// What a person allows to run in a workspace: built-in packs and the transforms that agents wrote.
namespace tavro::api {

Answer pack_list(WorkspaceCall& call);
Answer pack_switch(WorkspaceCall& call);

Answer transform_list(WorkspaceCall& call);
Answer transform_switch(WorkspaceCall& call);

}  // namespace tavro::api
