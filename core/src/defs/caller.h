#pragma once

#include "db/connection.h"
#include "store/people.h"

namespace tavro {

// Whether an active access policy applies to the person, through a team or through their agent client.
bool bound_by_policy(db::Connection& db, const Person& person);

// What the person reads is the data as it is: nothing is hidden from them and no access policy applies.
inline bool sees_everything(db::Connection& db, const Person& person) {
    return person.hidden.empty() && !bound_by_policy(db, person);
}

}  // namespace tavro
