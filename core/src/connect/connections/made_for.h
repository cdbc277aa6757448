#pragma once

#include <string>
#include <string_view>

#include "connections/connection_snapshot.h"
#include "outbox/entry.h"
#include "store/store.h"

// A change is made for the records of one server and account, and another one may have records with the same IDs. So
// each entry of the outbox notes for whom it was made, and is sent nowhere else before a person says so. A renewed
// token or password changes nothing. (Sources.*)
namespace tavro {

// What the entry notes of a change that somebody makes on this connection now.
std::string made_for(const Store& store, const ConnectionSnapshot& snapshot);

// Whether an entry that notes the first may not be sent on a connection of which the second holds, and what is told
// then.
bool is_made_for_another(std::string_view noted, std::string_view now);
std::string set_aside_text(std::string_view noted, std::string_view now);
// Whether the connection leads elsewhere since the entry was made.
bool has_left_its_source(const Store& store, db::Connection& db, const OutboxEntry& entry);

// Sets aside the changes whose connections have come to lead elsewhere (outbox/set_aside.h), and lets those go on whose
// connections lead back. Whoever is about to act on waiting changes, or on the rows that these hold, calls this first.
// The second one runs inside a write.
void set_aside_changes_for_others(Store& store);
void set_aside_changes_for_others(const Store& store, db::Connection& db);

}  // namespace tavro
