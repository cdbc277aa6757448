#pragma once

#include <string>
#include <vector>

#include "connections/stream_progress.h"
#include "policy/caller.h"
#include "runs/record_mapping.h"
#include "runs/sealed_rows.h"

namespace tavro {

// A field that no record has any more may be renamed, or empty everywhere, or have never been in the list. The first
// would empty a whole column, so rows keep their values
// - of a field that the service gave in each record so far, until a record has it again, and
// - of a column that people write, while no record has ever had its field.
// A service that gave a field in some records only leaves it out when it is empty. So does one that gives it in some
// records of this run.
class KeptValues {
  public:
    // What the references name must outlive this.
    KeptValues(const Caller& caller, const StreamRun& run, const StreamProgress& before);

    // Takes the columns out of the rows that are about to be written. `unseen` are those whose field no record of the
    // run has had so far.
    void leave_out(const std::vector<const MappedColumn*>& unseen, std::vector<Json>& rows);

    // After the last row: the columns of the first kind.
    const std::vector<std::string>& absent_fields() const { return absent_; }

  private:
    void look(const std::vector<const MappedColumn*>& unseen);
    std::int64_t rows_with_value(const MappedColumn& column) const;

    const Caller& caller_;
    const StreamRun& run_;
    const StreamProgress& before_;
    bool must_look_ = true;
    std::vector<std::string> absent_, unlisted_;
};

}  // namespace tavro
