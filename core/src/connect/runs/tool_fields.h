#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/json.h"
#include "runs/column_types.h"

// What the records of a remote tool have in common, and what tells them apart.
namespace tavro {

// The history records tables of up to 499 columns, and some are Tavro's own. `_raw` alone holds what further fields
// hold.
inline constexpr std::size_t kMostToolColumns = 480;

struct ToolColumn {
    std::string name;
    std::string member;  // of the records
    std::string type = "text";
    int decimals = 0;  // as in `ValuesSeen`
};

// Gathers the simple fields of all records that it is given. It keeps a hash of each value, so that a long list fits.
class ToolFields {
  public:
    // The table has the `stored` columns already.
    explicit ToolFields(const std::vector<ToolColumn>& stored = {});

    // The records of one page, as JSON texts. One that an earlier page had too is passed over: it has moved there.
    void add(std::span<const std::string> page);
    // A record of another connection, whose values the columns hold as well.
    void add_other(const Json& record) { add_members(record, "", nullptr); }

    // First the stored ones, whatever their fields hold by now. Then one for each further field that is simple where it
    // has a value, or that has none yet. Their types follow from the values.
    std::vector<ToolColumn> columns() const;

    // Whether every record has these columns, and no two have the same values in them.
    bool are_told_apart_by(const std::vector<std::string>& key) const;
    // The columns that tell the records apart: one where that is enough, else the fewest of the first that do so
    // together. "id" is the first, and then come names with that word. Empty when there are none.
    std::vector<std::string> choose_key() const;

  private:
    struct Field {
        ToolColumn column;
        std::string holder = {};  // the member of the records that holds it, with a dot
        ValuesSeen seen = {};
        bool is_stored = false, is_simple = false, is_structured = false;
    };
    std::size_t place_of_column(const std::string& name) const;
    // Null where the table has no room for another column.
    Field* field_of(const std::string& member);
    void add_members(const Json& object, const std::string& holder, std::vector<std::size_t>* hashes);
    // How many different values the records have in these fields together; 0 where one of them lacks a value.
    std::size_t count_apart(std::span<const std::size_t> key) const;

    std::vector<Field> fields_;
    std::unordered_map<std::string, std::size_t> places_;   // of the members among them
    std::unordered_map<std::string, std::size_t> holders_;  // how many records have each
    std::unordered_set<std::string> in_parts_;              // the holders of a few simple fields each
    // For each record the hashes of its values, 0 where it has none. Fields that came later may be lacking.
    std::vector<std::vector<std::size_t>> records_;
    std::unordered_set<std::size_t> earlier_;  // the hashes of the records of earlier pages
};

}  // namespace tavro
