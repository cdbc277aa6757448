#include "console/activity.h"

#include "store/store.h"

namespace tavro {

namespace {

constexpr std::size_t kPage = 30;

}  // namespace

Json activity(const Caller& caller, const ActivityPage& page) {
    Json entries = Json::array();
    auto db = store_reader(caller.store);
    for (auto& row : db->query("SELECT id, at, actor, tool, outcome, summary FROM _tavro_audit "
                               "WHERE (?1 IS NULL OR actor=?1) AND (?2 IS NULL OR id<?2) "
                               "AND instr(lower(concat_ws(' ', actor, tool, summary)), lower(?3)) "
                               "ORDER BY id DESC LIMIT ?4",
                               caller.only_author(), page.before, page.search, kPage + 1))
        entries.push_back(row.named_columns(0));
    const bool has_more = entries.size() > kPage;
    if (has_more) entries.elements().pop_back();
    return {{"audit", std::move(entries)}, {"has_more", has_more}};
}

}  // namespace tavro
