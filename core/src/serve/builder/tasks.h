#pragma once

#include <optional>
#include <string>

#include "builder/sessions.h"

// What the builder tells the agent to do.
namespace tavro {

// How the agent goes on: the `next` of an answer.
Json builder_next_call(const BuilderSession& session);

// {session, status, ..}: the task with its instructions and the shape of its report, or what is waited for, or the
// closing words. A message stands behind `session`.
Json builder_next_step(Store& store, const BuilderSession& session, const std::optional<std::string>& message = {});

}  // namespace tavro
