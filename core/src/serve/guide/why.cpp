#include "guide/why.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/text.h"

namespace tavro {
namespace {

constexpr std::size_t kShortest = 12;
constexpr std::size_t kLongest = 300;

}  // namespace

std::string_view why_description(bool required) {
    return required
               ? "Why this call, in one sentence (12 to 300 characters): the plan step it serves. WITHOUT personal "
                 "data (names, emails, phone numbers, row values) AND without table or column names. E.g. 'step 1 "
                 "of the reconciliation: find duplicates before merging'."
               : "Optional. Why this call, in one sentence (up to 300 characters): the plan step it serves. "
                 "WITHOUT personal data (names, emails, phone numbers, row values) AND without table or column "
                 "names.";
}

void check_why(std::string_view why) {
    const std::size_t length = char_count(fold_space(why));
    if (length < kShortest) {
        throw Error(
            fmt::format("`why` is required: a sentence of at least {} characters saying why you call this tool "
                        "(the plan step), with no personal data or table name.",
                        kShortest));
    }
    if (length > kLongest) {
        throw Error(fmt::format("`why` is {} characters: {} at most, one sentence is enough.", length, kLongest));
    }
}

}  // namespace tavro
