#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "meaning/indexers.h"
#include "policy/caller.h"

// What agents do with search by meaning. Without the extension each says how a person installs it.
namespace tavro {

struct MeaningColumns {
    std::string table;
    std::string text_column;
    std::string speaker_column = {};  // empty when there is none
    std::string time_column = {};     // empty when there is none
};

// Chooses what is indexed of a table and queues its rows; the caller nudges the indexer. Needs `schema`, and the right
// to read every column that a search will show.
Json extension_meaning_define(Indexers& indexers, const Caller& caller, const MeaningColumns& columns);

// The indexed tables whose text the person may read, each with its passages and its pending rows. Needs `read`.
Json extension_meaning_status(const Caller& caller);

struct PassageQuery {
    std::string table;
    std::string text;
    std::optional<std::int64_t> k = {};  // how many passages at most
    std::optional<std::string> mode = {};
};

// The passages of one table that are closest in meaning to the text, of those that the person may read. Needs `read`.
Json extension_meaning_passage_search(Indexers& indexers, const Caller& caller, const PassageQuery& query);

}  // namespace tavro
