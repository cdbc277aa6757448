#pragma once

#include <array>
#include <string_view>

namespace tavro {

// The columns of a stream's table that tell of all others: the provider's record holds every value of its row, the
// provider's message may quote any, and the hash of the record confirms a guess. They read as NULL for whom another
// column of the table is kept from.
inline constexpr std::string_view kProvidersRecord = "_raw";
inline constexpr std::array<std::string_view, 3> kRepeatingColumns = {kProvidersRecord, "_sync_error", "_source_hash"};

}  // namespace tavro
