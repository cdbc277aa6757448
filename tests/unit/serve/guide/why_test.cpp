#include "guide/guide.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "support/space.h"

namespace tavro {
namespace {

TEST(Why, IsOneSentenceOf12To300Characters) {
    const std::string too_short =
        "`why` is required: a sentence of at least 12 characters saying why you call this tool (the plan step), with "
        "no personal data or table name.";
    const auto too_long = [](int length) {
        return fmt::format("`why` is {} characters: 300 at most, one sentence is enough.", length);
    };
    struct Case {
        std::string why, refusal;
    };
    for (const auto& [why, refusal] : {
             Case{"", too_short},
             Case{"12345678901", too_short},
             Case{"123456789012", ""},
             Case{"  1234567 \t\n\u00a0 \u2003 901  ", too_short},  // 11 when folded
             Case{"  1234567 \t\n\u00a0 \u2003 9012 ", ""},
             Case{"ééééééééééé", too_short},
             Case{"éééééééééééé", ""},
             Case{std::string(300, 'x'), ""},
             Case{std::string(301, 'x'), too_long(301)},
             Case{std::string(150, 'x') + std::string(500, ' ') + std::string(149, 'x'), ""},
         }) {
        EXPECT_EQ(test::error_of([&] { check_why(why); }), refusal) << why;
    }
}

}  // namespace
}  // namespace tavro
