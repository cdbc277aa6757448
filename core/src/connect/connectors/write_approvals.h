#pragma once

#include "db/connection.h"

namespace tavro {

// For the opening of a workspace that an earlier build has written, whose hash of write handlers covered less. An
// approval stays when nothing that this build's hash covers has changed since the dry run and the person's decision.
// Any other binding is switched off, as by a change of its handlers. Writes nothing when the hashes are this build's.
// Every opening does this, since the last build may have hashed anew what it found in a file that is up to date.
void renew_write_approvals(db::Connection& db);

}  // namespace tavro
