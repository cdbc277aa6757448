#pragma once

#include "builder/sessions.h"

// What a person decides in a session: on its screen or, where none opens, in the chat, from where the agent passes it
// on.
namespace tavro {

// `index` in the list of ways to authenticate.
void choose_sign_in(BuilderSession& session, JsonView answer);

// `names` of listed entities.
void choose_entities(BuilderSession& session, JsonView answer);

// Opens the site in the person's browser, which records what they show. Gives the session as it is then.
BuilderSession start_demonstration(const BuilderCall& call, const BuilderSession& session);

}  // namespace tavro
