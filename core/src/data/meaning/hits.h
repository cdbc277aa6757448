#pragma once

#include <vector>

#include "base/json.h"
#include "meaning/definitions.h"
#include "meaning/vectors.h"
#include "policy/caller.h"

namespace tavro {

// The best `k` of the candidates, as a search answers them. A passage counts only when the caller reads its row,
// unmasked, and the row still has the text that was indexed. The caller must see the definition's text column and key
// column.
Json best_readable_passages(const Caller& caller, const MeaningDefinition& definition,
                            std::vector<Candidate> candidates, std::size_t k);

}  // namespace tavro
