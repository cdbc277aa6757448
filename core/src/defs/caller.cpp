/*
 * Counts the active, unretired policies that name one of the person's teams or their client,
 * ignoring letter case; one is enough.
 */
#include "defs/caller.h"

namespace tavro {

bool bound_by_policy(db::Connection& db, const Person& person) {
    return db.count(R"sql(
SELECT count(*) FROM _tavro_policies WHERE retired=0 AND active_version IS NOT NULL AND (
    (kind='team' AND principal COLLATE NOCASE IN (SELECT team FROM _tavro_team_members WHERE email=?)) OR
    (kind='client' AND principal=? COLLATE NOCASE)))sql",
                    person.email, person.client) > 0;
}

}  // namespace tavro
