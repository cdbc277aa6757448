#pragma once

#include "api/route.h"

// The routes by which a person enables write-back and settles outbox entries.
namespace tavro::api {

Answer writeback_page(WorkspaceCall& call);
Answer writeback_switch(WorkspaceCall& call);
Answer outbox_action(WorkspaceCall& call);
Answer outbox_decision(WorkspaceCall& call);

}  // namespace tavro::api
