#pragma once

#include "api/route.h"

// Where people review access policies and decide on them.
namespace tavro::api {

Answer policies(WorkspaceCall& call);
Answer policy_review(WorkspaceCall& call);
Answer policy_decision(WorkspaceCall& call);

}  // namespace tavro::api
