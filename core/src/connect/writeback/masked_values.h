#pragma once

#include <optional>
#include <vector>

#include "catalog/stored_rows.h"
#include "outbox/capture.h"

namespace tavro {

// What a mask has made of a value never comes back through write-back, neither into the row nor to the provider. An
// access policy shows a person masked columns: this class judges what they write. A run stores "***" where a record
// shows a secret of its connection: `provider/masked_texts.h` keeps that from the provider.
//
// `blind_writes` collects the masked columns that were written, for the capture of changes.
class MaskedValues {
  public:
    MaskedValues(const Caller& caller, const std::string& table, std::vector<BlindWrite>& blind_writes);

    // Whether the caller's policy hides the row.
    bool hides(const RowKey& row);
    // Refuses a value that is what the caller was shown of this row. `number` names the row in the refusal.
    void check(std::size_t number, const RowKey& row, const Json& values);

  private:
    const std::string table_;
    std::vector<BlindWrite>& blind_writes_;
    std::optional<StoredRows> stored_;  // absent for a caller without a policy, whom no mask concerns
};

}  // namespace tavro
