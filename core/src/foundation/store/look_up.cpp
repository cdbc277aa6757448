#include "store/look_up.h"

namespace tavro {

namespace {

constexpr const char* kName = "look-ups";
constexpr std::chrono::seconds kRest{1};

}  // namespace

// A write may have changed the tables, and then each connection reads the definitions of all of them anew. While writes
// go on, a look-up shares the connection that the rest of its call needs anyway.
Reader LookUp::choose_reader(Store& store) {
    if (std::chrono::steady_clock::now() - store.last_write() < kRest) return store_reader(store);
    if (auto equipped = Reader::find_equipped(store, kName)) return std::move(*equipped);
    auto reader = store_reader(store);
    reader.equipped(kName, std::make_shared<db::StatementCache>(*reader));
    return reader;
}

LookUp::Statements LookUp::statements_of(Reader& reader) {
    const auto* kept = std::any_cast<Statements>(&reader.equipment());
    return kept ? *kept : std::make_shared<db::StatementCache>(*reader);
}

}  // namespace tavro
