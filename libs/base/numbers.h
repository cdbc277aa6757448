#pragma once

#include <optional>
#include <string>
#include <string_view>

// Numbers as people write them, with marks between their digits.
namespace tavro {

// Such a number in the form that parse_number takes. Before its decimal mark, which is "," or ".", its digits may stand
// in groups of three, with the other of the two marks, a blank or an apostrophe between them. A minus sign behind the
// number, or parentheses around it, make it negative. Absent for any other text.
std::optional<std::string> plain_number(std::string_view text, char decimal_mark);

// A number that no others beside it explain: a comma is its decimal mark, and a point is one where it has no comma.
std::optional<double> read_lone_number(std::string_view text);

// The text without the percent signs and currencies ("€", "EUR") that stand before its first or behind its last digit.
std::string without_unit(std::string_view text);

// How the numbers of one column or file are written. "1,234" alone may be either of two numbers; the others beside it
// tell which.
class NumberFormat {
  public:
    // With "," or "." all numbers have this decimal mark. With any other text the numbers themselves show theirs.
    explicit NumberFormat(std::string_view decimal_mark = {});

    // Notes what a number shows; false when the text is none. Among whole numbers a comma that can group digits does.
    bool learn(std::string_view text, bool whole = false);
    void learn(const NumberFormat& other);

    struct Reading {
        std::optional<std::string> number;  // in the form that parse_number takes
        bool unclear = false;               // it may be either of two numbers
    };
    Reading read(std::string_view text) const;

    // "," or "." where every number fits this decimal mark and some fit no other, else empty.
    std::string_view decimal_mark() const;
    bool is_given() const { return given_; }

  private:
    bool given_;
    bool comma_, point_;  // whether a number was seen that has this decimal mark for certain
};

}  // namespace tavro
