/*
 * Reads one page of the audit log, newest first, with a single query in which a filter left empty
 * lets every entry through. Pages go back by `id`, so entries added meanwhile do not shift the
 * older ones.
 */
#include "console/overview.h"

#include "store/store.h"

namespace tavro {

namespace {

constexpr std::size_t kPage = 30;

}  // namespace

Json activity(const Caller& caller, const ActivityPage& page) {
    Json entries = Json::array();
    auto db = store_reader(caller.store);
    // The administrator's changes are recorded under two names. The window shows "open_invoices" as "Open Invoices", so
    // a blank also finds an underscore.
    for (auto& row : db->query("SELECT id, at, who AS actor, tool, outcome, summary "
                               "FROM (SELECT *, iif(actor=?5, 'administrator', actor) AS who FROM _tavro_audit) "
                               "WHERE (?1 IS NULL OR actor=?1) AND (?2 IS NULL OR id<?2) "
                               "AND (?7='' OR at>=?7) AND (?8='' OR at<?8) "
                               "AND instr(replace(lower(concat_ws(' ', who, tool, summary)), '_', ' '), "
                               "replace(lower(?3), '_', ' ')) "
                               "AND tool NOT IN (SELECT value FROM json_each(?6)) ORDER BY id DESC LIMIT ?4",
                               caller.only_author(), page.before, page.search, kPage + 1, kAdministrator, page.left_out,
                               page.from, page.until))
        entries.push_back(row.named_columns(0));
    // The query asks for 31 entries. The 31st is not given out, it only tells that an older page
    // exists; with exactly 30 left, `has_more` is false.
    const bool has_more = entries.size() > kPage;
    if (has_more) entries.elements().pop_back();
    return {{"audit", std::move(entries)}, {"has_more", has_more}};
}

}  // namespace tavro
