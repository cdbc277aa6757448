#pragma once

#include <optional>
#include <string>
#include <string_view>

// Numbers as people write them, with marks between their digits.
namespace tavro {

// Such a number in the form that parse_number takes. Before its decimal mark, which is "," or ".", its digits may stand
// in groups of three, with the other of the two marks, a blank or an apostrophe between them; Indian groups above the
// last have two. A dash may stand for no cents, as in "12,-". A minus sign behind the number, or parentheses around it,
// make it negative. Absent for any other text.
std::optional<std::string> plain_number(std::string_view text, char decimal_mark);

// A number that no others beside it explain: a comma is its decimal mark, and a point is one where it has no comma.
std::optional<double> read_lone_number(std::string_view text);

struct Amount {
    std::string number;
    std::string unit = {};  // "EUR" for "€" too; "%"; empty when it has none
};
// Takes the percent sign or the currency off, which stands before the first digit or behind the last one. A text with
// anything else there stays whole.
Amount without_unit(std::string_view text);

// What some numbers show of the way they are written. "1,234" alone may be either of two numbers.
struct NumberSigns {
    bool comma = false, point = false;  // whether a number was seen that has this decimal mark for certain
    // Whether there are numbers like "1,234", or like "1.234", in a column that shows no decimal mark.
    bool open_comma = false, open_point = false;
    // Whether something else than a comma stands between the cells, so that a comma may begin a fraction. Between
    // commas a lone point does.
    std::optional<bool> comma_is_free = {};

    // Notes what a number without its unit shows; false when the text is none.
    bool learn(std::string_view number);
    void add(const NumberSigns& others);
    // What they tell of other columns: one that shows its own decimal mark leaves nothing open.
    NumberSigns for_others() const;

    // "," or "." where every number fits this decimal mark and some fit no other, else 0.
    char decimal_mark() const;
};

// How the numbers of one column are read.
class NumberFormat {
  public:
    NumberFormat() = default;
    // A column is read as it shows itself. Where it does not, the given decimal mark decides, which is "," or "." and
    // any other text for none, and then the whole file. That never makes thousands of a column that may hold fractions.
    NumberFormat(const NumberSigns& column, std::string_view given, const NumberSigns& file);

    struct Reading {
        std::optional<std::string> number;  // in the form that parse_number takes
        bool unclear = false;               // it may be either of two numbers
    };
    // Among whole numbers "1,234" is a thousand unless something speaks against it.
    Reading read(std::string_view number, bool whole = false) const;

  private:
    char decided_ = 0;  // the decimal mark that the column or the caller gives
    NumberSigns file_;
};

}  // namespace tavro
