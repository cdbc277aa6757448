#include "policy/review_tasks.h"

namespace tavro {

std::int64_t count_review_tasks(db::Connection& db) {
    return db.count("SELECT count(*) FROM _tavro_tasks WHERE resolved_at IS NULL");
}

Json open_review_tasks(db::Connection& db) {
    Json tasks = Json::array();
    for (auto& row : db.query("SELECT id, kind, policy, subject, reason, created_at FROM _tavro_tasks "
                              "WHERE resolved_at IS NULL ORDER BY id")) {
        tasks.push_back({{"id", row.json(0)},
                         {"kind", row.json(1)},
                         {"policy", row.json(2)},
                         {"table", row.json(3)},
                         {"reason", row.json(4)},
                         {"created_at", row.json(5)}});
    }
    return tasks;
}

}  // namespace tavro
