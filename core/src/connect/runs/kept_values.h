#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace tavro {

struct RunBasis;

// A field that no record of a run has is empty in all of them, or the service has renamed it or lost it for a day. A
// row loses its value only where two facts meet: its record was edited, and the service has left the field out of some
// records before, while it gave it in others. Otherwise the field is gone, and all rows keep what they have in that
// column. So they do in one that people write, while no record has ever had its field.
class KeptValues {
  public:
    // The basis must outlive this.
    explicit KeptValues(const RunBasis& basis);

    // Takes the columns out of the rows that are about to be written. `unseen` are those whose field no record of the
    // run has had so far.
    void leave_out(const std::vector<std::string>& unseen, std::vector<Json>& rows);

    // After the last row: the columns whose field is gone.
    std::vector<std::string> absent_fields() const;

  private:
    struct Column {
        std::string name;
        bool was_given = true;     // by earlier runs
        bool is_optional = false;  // some records lacked it even then
        bool is_foreign = false;   // rows have values of another source
        bool is_kept = false;
    };

    void look(const std::vector<std::string>& unseen);
    void find_gone(const std::vector<Json>& rows);
    bool has_foreign_value(const std::string& column) const;

    const RunBasis& basis_;
    bool must_look_ = true;
    std::vector<Column> columns_;  // those that no record of the run has had so far
};

}  // namespace tavro
