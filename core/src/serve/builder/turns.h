#pragma once

#include <optional>
#include <string>

#include "builder/sessions.h"
#include "definitions/definition_rules.h"

// What happens within one call of the builder's tools, by file.
namespace tavro {

// tasks.cpp: how the agent goes on, which is the `next` of an answer.
Json builder_next_call(const BuilderSession& session);
// {session, status, ..}: the task with its instructions and the shape of its report, or what is waited for, or the
// closing words. A message stands behind `session`.
Json builder_next_step(Store& store, const BuilderSession& session, const std::optional<std::string>& message = {});

// ops.cpp: carries out the `do` of a step, {op, ..}, on the session's connector and with the person's rights, and gives
// the operation's own answer. Refuses an op that the session's phase does not allow, and arguments of the wrong kind.
Json builder_op(const BuilderCall& call, const BuilderSession& session, JsonView action);

// reports.cpp: checks the agent's report, {kind, result}, against the session's task and moves the session on. Gives a
// note for the agent, if there is one. A refusal names the field that is wrong and changes nothing, except that a check
// which finds a slow stream keeps what it measured.
std::optional<std::string> builder_advance(const BuilderCall& call, const BuilderSession& reported, JsonView report);

// research_reports.cpp: the reports on what the agent read in an API's documentation. Each function checks the result,
// puts it into the session and moves that to its next phase.
void take_docs(BuilderSession& session, JsonView result, const AddressRule& addresses);
void take_auth_methods(BuilderSession& session, JsonView result);
void take_entities(BuilderSession& session, JsonView result);

// answers.cpp: what a person decides, on the screen or, where none opens, in the chat, from where the agent passes it
// on: `index` in the list of ways to authenticate, `names` of listed entities.
void choose_sign_in(BuilderSession& session, JsonView answer);
void choose_entities(BuilderSession& session, JsonView answer);
// Opens the site in the person's browser, which records what they show. Gives the session as it is then.
BuilderSession start_demonstration(const BuilderCall& call, const BuilderSession& session);

// screen_state.cpp: everything that the builder's page draws. Of a secret it tells only whether it has a value.
Json builder_screen_state(const BuilderCall& call, const BuilderSession& session);

}  // namespace tavro
