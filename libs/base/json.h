#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <iosfwd>
#include <iterator>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/compact_vector.h"

namespace tavro {

class Json;
class JsonItem;
class JsonMember;
template <typename Value, typename Member>
class JsonIterator;

template <typename T>
concept JsonNumber = std::is_arithmetic_v<T> && !std::same_as<T, bool> && !std::same_as<T, char>;

// A list or a map of whatever a Json can be made from.
template <typename T>
concept JsonList =
    !std::same_as<T, Json> && !std::convertible_to<const T&, std::string_view> && requires(const T& list) {
    requires !std::same_as<std::remove_cvref_t<decltype(*std::begin(list))>, T>;
    std::end(list);
};

// A value of JSON: null, a flag, a number, a text, an array or an object. It takes 16 bytes and owns all that it holds:
// a copy copies everything, and a move leaves null behind.
//
// Members keep the order in which they were added: that order is part of every answer and of every hash.
//
// In braces, pairs that begin with a text make an object, and anything else an array:
//
//     Json{{"name", "Ada"}, {"sizes", {1, 2}}}        {"name":"Ada","sizes":[1,2]}
//
// Empty braces are null. The empty array is Json::array(), the empty object Json::object().
//
// A reference to an element or a member holds until one is added beside it or taken away. A value that nobody keeps
// gives the element or the member itself: `for (auto& row : answer()["rows"])` would walk over what is gone by then.
// Whoever asks a value for what it is not, such as a number for its text, gets a std::logic_error.
class Json {
  public:
    using iterator = JsonIterator<Json, JsonMember>;
    using const_iterator = JsonIterator<const Json, const JsonMember>;
    using value_type = Json;

    Json() noexcept : Json(Kind::null) {}
    Json(std::nullptr_t) noexcept : Json() {}
    Json(std::same_as<bool> auto flag) noexcept : Json(Kind::flag) { large_.whole = flag; }
    template <JsonNumber Number>
    Json(Number number) noexcept : Json(std::is_integral_v<Number> ? Kind::natural : Kind::real) {
        if constexpr (std::is_floating_point_v<Number>) {
            large_.real = number;
        } else {
            large_.whole = static_cast<std::uint64_t>(number);
            if (number < Number()) small_.kind = Kind::negative;
        }
    }
    Json(std::string_view text) : Json(text, Kind::short_text, Kind::long_text) {}
    Json(const std::string& text) : Json(std::string_view(text)) {}
    Json(const char* text) : Json(std::string_view(text)) {}
    Json(CompactVector<Json> elements);
    Json(std::vector<Json> elements);
    // Of two members with one name, the last keeps its value and the first its place.
    Json(CompactVector<JsonMember> members);
    template <JsonList List>
    Json(const List& list);
    Json(std::initializer_list<JsonItem> items);

    static Json array(std::initializer_list<JsonItem> items);
    static Json array() { return Json(Kind::array); }
    static Json object() { return Json(Kind::object); }
    // A number that keeps the digits with which a JSON text writes it. Every fraction that `parse_json` reads is one.
    static Json number(std::string_view digits) { return Json(digits, Kind::short_number, Kind::long_number); }

    Json(const Json& other);
    Json(Json&& other) noexcept : small_(other.small_) { other.small_.kind = Kind::null; }
    // Either side may be a part of the other.
    Json& operator=(Json other) noexcept {
        swap(other);
        return *this;
    }
    ~Json() {
        if (small_.kind >= Kind::long_number) release();
    }
    void swap(Json& other) noexcept { std::swap(small_, other.small_); }

    bool is_null() const { return small_.kind == Kind::null; }
    bool is_boolean() const { return small_.kind == Kind::flag; }
    bool is_number() const { return is_number_integer() || is_number_float(); }
    // A whole number as it is written: 5, but not 5.0.
    bool is_number_integer() const { return is_number_unsigned() || small_.kind == Kind::negative; }
    // One from 0 up. Only such a number can be larger than std::int64_t holds.
    bool is_number_unsigned() const { return small_.kind == Kind::natural; }
    bool is_number_float() const { return small_.kind == Kind::real || keeps_digits(); }
    // A number that neither a double nor 64 bits hold, so that only its digits tell it: 123456789012345678.90, 2^64 and
    // 1e999, but not 10.50. As a double it is rounded or infinite.
    bool needs_digits() const;
    bool is_string() const { return small_.kind == Kind::short_text || small_.kind == Kind::long_text; }
    bool is_array() const { return small_.kind == Kind::array; }
    bool is_object() const { return small_.kind >= Kind::object; }
    bool is_structured() const { return is_array() || is_object(); }

    // The value as a T: a text as std::string, a flag as bool, any number as every type of numbers, an array as a
    // vector and an object as a map. Where one of the first three is wanted, `std::string name = value;` will do.
    template <typename T>
    T get() const;
    template <typename T>
    requires(std::same_as<T, std::string> || std::same_as<T, bool> || JsonNumber<T>) operator T() const {
        return get<T>();
    }
    // The text in its place: it holds until this value is changed or moved.
    std::string_view text() const;

    // How many elements or members there are. Null has none; any other value counts as a list that holds it alone.
    std::size_t size() const;
    bool empty() const { return size() == 0; }
    // The elements of an array, or the values of an object's members.
    iterator begin();
    iterator end();
    const_iterator begin() const;
    const_iterator end() const;

    // Arrays. Null becomes one as soon as something is added.
    CompactVector<Json>& elements() &;
    const CompactVector<Json>& elements() const&;
    CompactVector<Json> elements() && { return std::move(elements()); }
    Json& at(std::size_t index) &;
    const Json& at(std::size_t index) const&;
    Json at(std::size_t index) && { return std::move(at(index)); }
    const Json& operator[](std::size_t index) const& { return at(index); }
    Json& operator[](std::size_t index) &;  // adds nulls until there is such an element
    Json operator[](std::size_t index) && { return std::move((*this)[index]); }
    Json& front() & { return at(std::size_t{0}); }
    const Json& front() const& { return at(std::size_t{0}); }
    Json front() && { return std::move(front()); }
    Json& back() & { return at(size() - 1); }
    const Json& back() const& { return at(size() - 1); }
    Json back() && { return std::move(back()); }
    void push_back(Json element);
    template <typename... Parts>
    Json& emplace_back(Parts&&... parts) {
        push_back(Json(std::forward<Parts>(parts)...));
        return back();
    }

    // Objects. Null becomes one as soon as something is added. Looking a member up takes no longer in a large one.
    // `for (auto& [name, value] : object.items())` goes through the members; any other value has none.
    std::span<JsonMember> items() &;
    std::span<const JsonMember> items() const&;
    void items() && = delete;
    // A missing member is added as null; in a constant object it reads as null.
    Json& operator[](std::string_view name) &;
    const Json& operator[](std::string_view name) const&;
    Json operator[](std::string_view name) && { return std::move((*this)[name]); }
    template <std::same_as<char> Char>  // a template, so that 0 is an index and no pointer
    Json& operator[](const Char* name) & {
        return (*this)[std::string_view(name)];
    }
    template <std::same_as<char> Char>
    const Json& operator[](const Char* name) const& {
        return (*this)[std::string_view(name)];
    }
    template <std::same_as<char> Char>
    Json operator[](const Char* name) && {
        return std::move((*this)[std::string_view(name)]);
    }
    // A missing member is an error.
    Json& at(std::string_view name) &;
    const Json& at(std::string_view name) const&;
    Json at(std::string_view name) && { return std::move(at(name)); }
    bool contains(std::string_view name) const;
    iterator find(std::string_view name);
    const_iterator find(std::string_view name) const;
    // The member as the fallback's type; the fallback when it is missing.
    template <typename T>
    T value(std::string_view name, const T& fallback) const;
    std::string value(std::string_view name, const char* fallback) const;
    // Takes out an element or a member; what follows it is returned.
    iterator erase(const_iterator at);
    iterator erase(std::size_t index);
    // Tells how many members of that name there were: 0 or 1.
    std::size_t erase(std::string_view name);
    // Takes over the members of another object.
    void update(const Json& other);
    // Makes room for so many elements or members.
    void reserve(std::size_t count);

    // Numbers are equal when their values are, 1 and 1.00 too. Equal objects have their members in the same order.
    friend bool operator==(const Json& a, const Json& b);
    template <typename T>
    requires(std::same_as<T, bool> || JsonNumber<T> || std::convertible_to<const T&, std::string_view>) friend bool
    operator==(const Json& a, const T& b) {
        return a == Json(b);
    }
    // Orders two numbers by their values. Anything else is neither less nor greater.
    static std::partial_ordering compare(const Json& a, const Json& b);
    template <JsonNumber Number>
    friend std::partial_ordering operator<=>(const Json& a, Number b) {
        return compare(a, Json(b));
    }

    // The JSON text, as `json_text` below gives it.
    std::string dump(int indent = -1) const;

  private:
    struct ManyMembers;
    class Writer;
    friend class JsonItem;
    friend std::string json_text(const Json& value, int indent);

    // From long_number on, the value can own memory.
    enum class Kind : std::uint8_t {
        null,
        flag,
        natural,
        negative,
        real,
        short_number,
        short_text,
        long_number,
        long_text,
        array,
        object,
        large_object
    };
    struct Small {
        Kind kind;
        std::uint8_t size;
        char text[14];
    };
    struct Large {
        Kind kind;
        std::uint32_t size;  // of a text, or of a number's digits
        union {
            std::uint64_t whole;
            double real;
            char* text;
            CompactVector<Json> elements;
            CompactVector<JsonMember> members;
            ManyMembers* many_members;  // of a large object
        };
    };

    explicit Json(Kind kind) noexcept : small_{kind, 0, {}} {}
    Json(std::string_view characters, Kind few, Kind many);
    bool keeps_digits() const { return small_.kind == Kind::short_number || small_.kind == Kind::long_number; }
    // Of a text, or of a number that keeps its digits.
    std::string_view characters() const;
    void require_object();
    // As many as there are members when there is none of that name.
    std::size_t place_of(std::string_view name) const;
    Json& add_member(std::string_view name);
    static Json from_braces(std::span<const JsonItem> items);
    static Json array_of(std::span<const JsonItem> items);
    void release() noexcept;
    bool flag() const;
    std::uint64_t whole() const;
    double real() const;

    union {
        Small small_;
        Large large_;
    };
};

// A member of an object. `auto& [name, value] = member` takes it apart.
class JsonMember {
  public:
    JsonMember(std::string name, Json value) : name_(std::move(name)), value_(std::move(value)) {}
    const std::string& key() const { return name_; }
    Json& value() { return value_; }
    const Json& value() const { return value_; }

    template <std::size_t index>
    auto& get();
    template <std::size_t index>
    auto& get() const;

  private:
    std::string name_;
    Json value_;
};

// Absent when the text is not JSON or nests deeper than 128. A member given twice keeps its last value. Numbers come
// out of `json_text` as they were written, and the characters are whole ones as below.
std::optional<Json> parse_json(std::string_view text);

// Whether an object in a JSON text names a member twice, which `parse_json` does not tell.
bool repeats_member(std::string_view text);

// For a JSON text from outside. Programs that cut a text in the middle of an emoji send half of it ("\ud83c"), which is
// no character: U+FFFD takes its place.
std::string with_whole_characters(std::string text);

// Compact text; bytes that are not UTF-8 become U+FFFD. With an indent, each element and member gets a line of its own.
std::string json_text(const Json& value, int indent = -1);

// A text as it is, without quotes; any other value as its JSON text.
std::string bare_text(const Json& value);

// The value as JSON; null when it is absent.
template <typename Value>
Json or_null(const std::optional<Value>& value) {
    return value ? Json(*value) : Json();
}

// The value when it is a text, else the empty text.
std::string text_or_empty(const Json& value);

// The member of that name; null when there is none, or no object to have it.
const Json& member(const Json& value, std::string_view name);
Json member(Json&& value, std::string_view name);

// Absent unless the value is an array that holds nothing but texts.
std::optional<std::vector<std::string>> text_list(const Json& value);

// A stored list of texts. Anything else (damaged, missing) reads as an empty list.
std::vector<std::string> stored_text_list(std::string_view text);

std::string text_list_json(std::span<const std::string> texts);

// For tests and logs.
std::ostream& operator<<(std::ostream& out, const Json& value);

}  // namespace tavro

#include "base/internal/json_parts.h"
