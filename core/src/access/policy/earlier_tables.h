#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "db/connection.h"
#include "policy/sight.h"

namespace tavro {

// The history, the outbox and the log of runs are kept for good, so they also speak of tables that were dropped. A new
// table of the same name may have another key and lack a column, and then what a caller may see of it does not tell
// what they may read of the earlier one. So only those are told of that from whom nothing is kept. The same holds for
// the files that filled it (drop_table) and for persisted views (with_hidden_copies). (EarlierRecords.*)
class EarlierTables {
  public:
    // The greatest numbers that the three logs had given when a table was made.
    struct Last {
        std::int64_t change = 0, entry = 0, run = 0;
    };

    // Of all tables, or of that one.
    EarlierTables(db::Connection& db, const Sight& sight, std::string_view table = {});

    // What the logs say of the table up to these numbers is not for the caller. Of what is no table any more, or is a
    // view, that is all. Whoever sees everything gets 0.
    Last last_before(std::string_view table) const;

  private:
    const bool sees_all_;
    std::map<std::string, Last, std::less<>> last_;
};

// For a stream that gets another key: the outbox names its rows by that, so its entries up to now count as those of an
// earlier table.
void end_entries_of_table(db::Connection& db, std::string_view table);

}  // namespace tavro
