#include "policy/review_tasks.h"

namespace tavro {

std::map<std::string, BrokenPolicy> broken_policies(db::Connection& db) {
    std::map<std::string, BrokenPolicy> broken;
    for (auto& row : db.query("SELECT name, active_version, broken_reason FROM _tavro_policies WHERE broken<>0"))
        broken[row.text(0)] = {.version = row.integer(1), .reason = row.text(2)};
    return broken;
}

std::int64_t count_review_tasks(db::Connection& db) {
    return db.count("SELECT count(*) FROM _tavro_tasks WHERE resolved_at IS NULL");
}

Json open_review_tasks(db::Connection& db) {
    return db.objects(
        "SELECT id, kind, policy, subject AS 'table', reason, created_at FROM _tavro_tasks "
        "WHERE resolved_at IS NULL ORDER BY id");
}

}  // namespace tavro
