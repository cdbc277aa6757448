#include "store/look_up.h"

#include <memory>

namespace tavro {

namespace {

using Statements = std::shared_ptr<db::StatementCache>;
constexpr const char* kName = "look-ups";

}  // namespace

Reader LookUp::equipped_reader(Store& store) {
    if (auto equipped = Reader::find_equipped(store, kName)) return std::move(*equipped);
    auto reader = store_reader(store);
    reader.equipped(kName, std::make_shared<db::StatementCache>(*reader));
    return reader;
}

db::StatementCache& LookUp::statements() const { return *std::any_cast<const Statements&>(reader_.equipment()); }

}  // namespace tavro
