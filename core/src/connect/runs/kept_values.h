#pragma once

#include <string>
#include <vector>

#include "policy/caller.h"
#include "runs/record_mapping.h"
#include "runs/sealed_rows.h"

namespace tavro {

// A service that renames a field leaves it out of every record, and the rows would lose all values of its column. So
// where many rows have a value, they keep it until one record of the run has the field. From then on a record without
// it has no value, which many services tell in this way.
class KeptValues {
  public:
    // A run that reads all records finds such columns itself. For any other they are `known`, since a few changed
    // records may well have no value. What the references name must outlive this.
    KeptValues(const Caller& caller, const StreamRun& run, bool reads_all, std::vector<std::string> known);

    // Takes the columns out of the rows that are about to be written. `unseen` are those whose field no record of the
    // run has had so far.
    void leave_out(const std::vector<const MappedColumn*>& unseen, std::vector<Json>& rows);

    // After the last row: the columns whose field no record has.
    std::vector<std::string> absent_fields();

  private:
    void empty(const std::vector<std::string>& columns);

    const Caller& caller_;
    const StreamRun& run_;
    bool must_look_;
    const bool reads_all_;
    std::vector<std::string> columns_;
};

}  // namespace tavro
