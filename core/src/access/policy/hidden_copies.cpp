#include "policy/hidden_copies.h"

#include <set>

#include "base/text.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

// The persisted views whose rows may tell of the tables ?: they came from one of these or from the catalogue, or nobody
// knows from where.
constexpr const char* kTellingViews = R"sql(
SELECT name FROM _tavro_matviews WHERE versions IS NULL OR EXISTS (SELECT 1 FROM json_each(versions)
    WHERE replace(lower(key),'_tavro_mv_','') IN (SELECT value FROM json_each(?)) OR key GLOB 'sqlite_*'
        OR (key GLOB '_tavro_*' AND key NOT GLOB '_tavro_mv_*')))sql";

}  // namespace

Person with_hidden_copies(db::Connection& db, const Person& person) {
    if (person.hidden.empty()) return person;
    Person widened = person;
    std::set<std::string> tables;
    for (const auto& entry : person.hidden) {
        tables.insert(ascii_lower(entry.substr(0, entry.find('.'))));
        // The entry may name a persisted view, whose rows can also be read from its own table.
        widened.hidden.push_back(stored_table_name(entry));
    }
    for (const auto& view : db.texts(kTellingViews, text_list_json(std::vector(tables.begin(), tables.end())))) {
        widened.hidden.push_back(stored_table_name(view));
        widened.hidden.push_back(view);
    }
    return widened;
}

}  // namespace tavro
