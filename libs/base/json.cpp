#include "base/json.h"

#include <algorithm>
#include <boost/json/basic_parser_impl.hpp>
#include <boost/json/src.hpp>
#include <charconv>
#include <cmath>
#include <limits>
#include <map>
#include <ostream>
#include <stdexcept>

#include "base/real_text.h"
#include "base/text.h"

namespace tavro {

namespace {

const Json kNull;

std::string shortened(const Json& value) { return abridged(json_text(value), 100); }

[[noreturn]] void refuse_kind(const Json& value, std::string_view wanted) {
    throw std::logic_error("expected " + std::string(wanted) + " but found " + shortened(value));
}

// Of a number as JSON writes it: infinite, or 0, where it lies beyond what a double holds.
double nearest_double(std::string_view digits) {
    double number = 0;
    if (std::from_chars(digits.data(), digits.data() + digits.size(), number).ec == std::errc()) return number;
    const auto exponent = digits.find_first_of("eE");
    const bool is_small = exponent == digits.npos ? digits.find('.') <= 2 : digits[exponent + 1] == '-';
    number = is_small ? 0 : std::numeric_limits<double>::infinity();
    return digits.starts_with('-') ? -number : number;
}

bool have_different_names(const CompactVector<JsonMember>& members) {
    std::vector<std::string_view> names;
    names.reserve(members.size());
    for (const auto& member : members) names.push_back(member.key());
    std::ranges::sort(names);
    return std::ranges::adjacent_find(names) == names.end();
}

}  // namespace

// The members of an object that has, or had, more than a few, with the place of each name. The objects of a stranger's
// message may have a hundred thousand. The records of a service have fewer than 256 fields, and finding one among these
// costs less than such a map for each record.
struct Json::ManyMembers {
    static constexpr std::size_t kFew = 256;

    explicit ManyMembers(CompactVector<JsonMember>&& members) {
        for (std::size_t i = 0; i < members.size(); ++i) places.emplace(members[i].key(), i);
        list = std::move(members);
    }

    // The end of the list when there is none.
    std::size_t find(std::string_view name) const {
        const auto found = places.find(name);
        return found == places.end() ? list.size() : found->second;
    }

    // Adds a missing member.
    Json& add(std::string_view name) {
        places.emplace(name, list.size());
        return list.emplace_back(std::string(name), nullptr).value();
    }

    void erase(const JsonMember* member) {
        const auto removed = static_cast<std::size_t>(member - list.begin());
        places.erase(member->key());
        list.erase(member, member + 1);
        for (auto& [name, place] : places) place -= place > removed;
    }

    CompactVector<JsonMember> list;
    std::map<std::string, std::size_t, std::less<>> places;
};

Json::Json(std::string_view characters, Kind few, Kind many) : Json(few) {
    if (characters.size() <= sizeof(small_.text)) {
        small_.size = static_cast<std::uint8_t>(characters.size());
        std::ranges::copy(characters, small_.text);
        return;
    }
    if (characters.size() > std::numeric_limits<std::uint32_t>::max())
        throw std::length_error("a JSON text is too long");
    large_.text = new char[characters.size()];
    large_.size = static_cast<std::uint32_t>(characters.size());
    std::ranges::copy(characters, large_.text);
    large_.kind = many;
}

Json::Json(CompactVector<Json> elements) : Json(Kind::array) { large_.elements = std::move(elements); }

Json::Json(std::vector<Json> elements) : Json(Kind::array) {
    reserve(elements.size());
    for (auto& element : elements) push_back(std::move(element));
}

Json::Json(CompactVector<JsonMember> members) : Json(Kind::object) {
    if (members.size() <= ManyMembers::kFew && have_different_names(members)) {
        large_.members = std::move(members);
    } else {
        for (auto& [name, value] : members) (*this)[name] = std::move(value);
    }
}

Json::Json(std::initializer_list<JsonItem> items) : Json(from_braces({items.begin(), items.size()})) {}

Json Json::from_braces(std::span<const JsonItem> items) {
    if (items.empty()) return nullptr;
    if (!std::ranges::all_of(items, &JsonItem::is_member)) return array_of(items);
    CompactVector<JsonMember> members;
    members.reserve(items.size());
    for (const auto& item : items) {
        auto name = item.items_[0].json();
        members.emplace_back(std::string(name.text()), item.items_[1].json());
    }
    return members;
}

Json Json::array_of(std::span<const JsonItem> items) {
    CompactVector<Json> elements;
    elements.reserve(items.size());
    for (const auto& item : items) elements.push_back(item.json());
    return elements;
}

Json Json::array(std::initializer_list<JsonItem> items) { return array_of({items.begin(), items.size()}); }

Json::Json(const Json& other) : small_(other.small_) {
    switch (other.small_.kind) {
        case Kind::long_number:
        case Kind::long_text:
            large_.text = new char[large_.size];
            std::copy_n(other.large_.text, large_.size, large_.text);
            break;
        case Kind::array:
            std::construct_at(&large_.elements, other.large_.elements);
            break;
        case Kind::object:
            std::construct_at(&large_.members, other.large_.members);
            break;
        case Kind::large_object:
            large_.many_members = new ManyMembers(*other.large_.many_members);
            break;
        default:
            break;
    }
}

void Json::release() noexcept {
    if (small_.kind <= Kind::long_text)
        delete[] large_.text;
    else if (small_.kind == Kind::array)
        std::destroy_at(&large_.elements);
    else if (small_.kind == Kind::object)
        std::destroy_at(&large_.members);
    else
        delete large_.many_members;
}

bool Json::flag() const {
    if (!is_boolean()) refuse_kind(*this, "true or false");
    return large_.whole != 0;
}

std::uint64_t Json::whole() const {
    if (is_number_float()) return static_cast<std::uint64_t>(static_cast<std::int64_t>(real()));
    if (!is_number()) refuse_kind(*this, "a number");
    return large_.whole;
}

double Json::real() const {
    if (keeps_digits()) return nearest_double(characters());
    if (is_number_float()) return large_.real;
    return is_number_unsigned() ? static_cast<double>(whole())
                                : static_cast<double>(static_cast<std::int64_t>(whole()));
}

std::string_view Json::characters() const {
    if (small_.kind < Kind::long_number) return {small_.text, small_.size};
    return {large_.text, large_.size};
}

std::string_view Json::text() const {
    if (!is_string()) refuse_kind(*this, "a text");
    return characters();
}

bool Json::needs_digits() const {
    if (!keeps_digits()) return false;
    const bool is_long_whole =
        small_.kind == Kind::long_number && characters().find_first_of(".eE") == std::string::npos;
    return is_long_whole || !double_holds(characters());
}

CompactVector<Json>& Json::elements() & {
    if (is_null()) *this = array();
    if (!is_array()) refuse_kind(*this, "a list");
    return large_.elements;
}

void Json::require_object() {
    if (is_null()) *this = object();
    if (!is_object()) refuse_kind(*this, "an object");
}

std::size_t Json::size() const {
    if (is_array()) return large_.elements.size();
    if (is_object()) return items().size();
    return is_null() ? 0 : 1;
}

Json::const_iterator Json::begin() const {
    if (is_array()) return const_iterator(elements().data());
    if (is_object()) return const_iterator(items().data());
    return const_iterator(this);
}

Json::iterator Json::begin() {
    if (is_array()) return iterator(const_cast<Json*>(std::as_const(*this).elements().data()));
    if (is_object()) return iterator(items().data());
    return iterator(this);
}

Json::const_iterator Json::end() const { return begin() + static_cast<std::ptrdiff_t>(size()); }

Json::iterator Json::end() { return begin() + static_cast<std::ptrdiff_t>(size()); }

const CompactVector<Json>& Json::elements() const& {
    static const CompactVector<Json> none;
    if (!is_null() && !is_array()) refuse_kind(*this, "a list");
    return is_null() ? none : large_.elements;
}

Json& Json::at(std::size_t index) & { return const_cast<Json&>(std::as_const(*this).at(index)); }

const Json& Json::at(std::size_t index) const& {
    const auto& list = elements();
    if (index >= list.size()) throw std::out_of_range("a JSON array has no element " + std::to_string(index));
    return list[index];
}

Json& Json::operator[](std::size_t index) & {
    auto& list = elements();
    if (index >= list.size()) list.resize(index + 1);
    return list[index];
}

void Json::push_back(Json element) { elements().push_back(std::move(element)); }

std::span<const JsonMember> Json::items() const& {
    if (!is_object()) return {};
    return small_.kind == Kind::object ? large_.members : large_.many_members->list;
}

std::span<JsonMember> Json::items() & {
    const auto members = std::as_const(*this).items();
    return {const_cast<JsonMember*>(members.data()), members.size()};
}

Json& Json::operator[](std::string_view name) & {
    require_object();
    const auto place = place_of(name);
    return place < size() ? items()[place].value() : add_member(name);
}

std::size_t Json::place_of(std::string_view name) const {
    if (small_.kind == Kind::large_object) return large_.many_members->find(name);
    const auto members = items();
    std::size_t place = 0;
    while (place < members.size() && members[place].key() != name) ++place;
    return place;
}

Json& Json::add_member(std::string_view name) {
    if (small_.kind == Kind::object) {
        auto& members = large_.members;
        if (members.size() < ManyMembers::kFew) return members.emplace_back(std::string(name), nullptr).value();
        auto many = std::make_unique<ManyMembers>(std::move(members));
        large_.many_members = many.release();
        small_.kind = Kind::large_object;
    }
    return large_.many_members->add(name);
}

const Json& Json::operator[](std::string_view name) const& {
    const auto found = find(name);
    if (found == end() && !is_null() && !is_object()) refuse_kind(*this, "an object");
    return found == end() ? kNull : *found;
}

Json& Json::at(std::string_view name) & { return const_cast<Json&>(std::as_const(*this).at(name)); }

const Json& Json::at(std::string_view name) const& {
    if (!contains(name)) throw std::out_of_range("no member '" + std::string(name) + "' in " + shortened(*this));
    return *find(name);
}

bool Json::contains(std::string_view name) const { return find(name) != end(); }

Json::const_iterator Json::find(std::string_view name) const {
    if (!is_object() || size() == 0) return end();
    return begin() + static_cast<std::ptrdiff_t>(place_of(name));
}

Json::iterator Json::find(std::string_view name) {
    return begin() + (std::as_const(*this).find(name) - std::as_const(*this).begin());
}

std::string Json::value(std::string_view name, const char* fallback) const {
    return value(name, std::string(fallback));
}

Json::iterator Json::erase(const_iterator at) {
    const auto place = at - std::as_const(*this).begin();
    if (!is_object())
        elements().erase(elements().begin() + place, elements().begin() + place + 1);
    else if (small_.kind == Kind::object)
        large_.members.erase(large_.members.begin() + place, large_.members.begin() + place + 1);
    else
        large_.many_members->erase(large_.many_members->list.begin() + place);
    return begin() + place;
}

Json::iterator Json::erase(std::size_t index) { return erase(begin() + static_cast<std::ptrdiff_t>(index)); }

std::size_t Json::erase(std::string_view name) {
    if (!contains(name)) return 0;
    erase(find(name));
    return 1;
}

void Json::update(const Json& other) {
    if (!other.is_object()) refuse_kind(other, "an object");
    for (const auto& [name, value] : other.items()) (*this)[name] = value;
}

void Json::reserve(std::size_t count) {
    if (small_.kind == Kind::object) large_.members.reserve(count);
    if (is_array()) large_.elements.reserve(count);
}

std::partial_ordering Json::compare(const Json& a, const Json& b) {
    if (!a.is_number() || !b.is_number()) return std::partial_ordering::unordered;
    if (a.is_number_float() || b.is_number_float()) return a.real() <=> b.real();
    if (a.is_number_unsigned() != b.is_number_unsigned()) return a.is_number_unsigned() <=> b.is_number_unsigned();
    return a.whole() <=> b.whole();  // two negative numbers are ordered like their bits
}

bool operator==(const Json& a, const Json& b) {
    if (a.is_number() && b.is_number()) {
        return std::is_eq(Json::compare(a, b)) &&
               ((!a.needs_digits() && !b.needs_digits()) ||
                significant_digits(json_text(a)) == significant_digits(json_text(b)));
    }
    if (a.is_string() && b.is_string()) return a.text() == b.text();
    if (a.is_boolean() && b.is_boolean()) return a.flag() == b.flag();
    if (a.is_array() && b.is_array()) return std::ranges::equal(a.elements(), b.elements());
    if (!a.is_object() || !b.is_object()) return a.is_null() && b.is_null();
    return std::ranges::equal(a.items(), b.items(), [](const auto& one, const auto& other) {
        return one.key() == other.key() && one.value() == other.value();
    });
}

std::string Json::dump(int indent) const { return json_text(*this, indent); }

bool JsonItem::is_member() const {
    if (kind_ != Kind::items || size_ != 2) return false;
    const auto& name = items_[0];
    return name.kind_ == Kind::text ||
           ((name.kind_ == Kind::copied || name.kind_ == Kind::moved) && name.json_->is_string());
}

Json JsonItem::json() const {
    switch (kind_) {
        case Kind::null:
            return nullptr;
        case Kind::copied:
            return *json_;
        case Kind::moved:
            return std::move(const_cast<Json&>(*json_));
        case Kind::text:
            return std::string_view(text_, size_);
        case Kind::items:
            return Json::from_braces({items_, size_});
        case Kind::made:
            break;
    }
    return made_.make(made_.from);
}

namespace {

constexpr int kMaxDepth = 128;

// Builds the value that the parser reads. The parser names the elements of an array or object first and then tells how
// many they were, so they wait in one list for all levels, and each array gets no more room than it needs.
class Builder {
  public:
    using error_code = boost::json::error_code;
    using string_view = boost::json::string_view;
    static constexpr std::size_t max_array_size = -1, max_object_size = -1, max_string_size = -1, max_key_size = -1;

    // Makes room for so many values. A list that grows takes up to three times its size while it moves.
    void expect(std::size_t count) { values_.reserve(count); }
    Json take() { return std::move(values_.back()); }
    bool repeats_member() const { return repeats_member_; }

    bool on_document_begin(error_code&) { return true; }
    bool on_document_end(error_code&) { return true; }
    bool on_array_begin(error_code&) { return true; }
    bool on_object_begin(error_code&) { return true; }
    bool on_array_end(std::size_t size, error_code&) { return add(take_last(size)); }
    bool on_object_end(std::size_t size, error_code&) {
        const auto name = names_.end() - static_cast<std::ptrdiff_t>(size);
        const auto value = values_.end() - static_cast<std::ptrdiff_t>(size);
        CompactVector<JsonMember> members;
        members.reserve(size);
        for (std::size_t i = 0; i < size; ++i) members.emplace_back(std::move(name[i]), std::move(value[i]));
        names_.erase(name, names_.end());
        values_.erase(value, values_.end());
        add(std::move(members));
        repeats_member_ |= values_.back().size() < size;
        return true;
    }

    bool on_key_part(string_view part, std::size_t, error_code&) { return begin(part); }
    bool on_key(string_view rest, std::size_t, error_code&) {
        names_.emplace_back(whole(rest));
        part_.clear();
        return true;
    }
    bool on_string_part(string_view part, std::size_t, error_code&) { return begin(part); }
    bool on_string(string_view rest, std::size_t, error_code&) {
        add(whole(rest));
        part_.clear();
        return true;
    }

    bool on_number_part(string_view part, error_code&) { return begin(part); }
    bool on_int64(std::int64_t number, string_view rest, error_code&) {
        if (number != 0) return add_number(number);
        const auto digits = whole(rest);
        return add_number(digits == "-0" ? Json::number(digits) : Json(0));
    }
    bool on_uint64(std::uint64_t number, string_view, error_code&) { return add_number(number); }
    bool on_double(double, string_view rest, error_code&) { return add_number(Json::number(whole(rest))); }
    bool on_bool(bool value, error_code&) { return add(value); }
    bool on_null(error_code&) { return add(nullptr); }
    bool on_comment_part(string_view, error_code&) { return true; }
    bool on_comment(string_view, error_code&) { return true; }

  private:
    static constexpr std::size_t kMany = 10'000;

    // Takes out the last of the values that wait. Where these are most of very many, their list itself is given away:
    // moving them into another one would take as much memory again.
    CompactVector<Json> take_last(std::size_t size) {
        auto* const first = values_.end() - size;
        if (size < kMany || 2 * size < values_.size()) return take(first, values_.end());
        auto others = take(values_.begin(), first);
        return std::exchange(values_, std::move(others));
    }

    CompactVector<Json> take(Json* first, Json* last) {
        CompactVector<Json> taken;
        taken.reserve(static_cast<std::size_t>(last - first));
        for (auto* value = first; value != last; ++value) taken.push_back(std::move(*value));
        values_.erase(first, last);
        return taken;
    }

    bool add(Json value) {
        values_.push_back(std::move(value));
        return true;
    }
    bool add_number(Json number) {
        part_.clear();
        return add(std::move(number));
    }
    bool begin(string_view part) {
        part_.append(part.data(), part.size());
        return true;
    }
    std::string_view whole(string_view rest) {
        if (part_.empty()) return {rest.data(), rest.size()};
        return part_.append(rest.data(), rest.size());
    }

    CompactVector<Json> values_;
    std::vector<std::string> names_;
    bool repeats_member_ = false;
    std::string part_;  // what came of a text or number before its last part
};

// The builder that has read the whole text; none when the text is not JSON.
std::optional<Builder> read(std::string_view text) {
    // Some programs put a byte order mark before the text, and some the NUL behind it that ends a text in C.
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    text = text.substr(0, text.find('\0'));
    boost::json::parse_options options;
    options.max_depth = kMaxDepth;
    boost::json::basic_parser<Builder> parser(options);
    parser.handler().expect(1 + static_cast<std::size_t>(std::ranges::count(text, ',')));
    boost::json::error_code error;
    const auto size = parser.write_some(false, text.data(), text.size(), error);
    if (error || size < text.size()) return std::nullopt;
    return std::move(parser.handler());
}

// The same, with U+FFFD for what is no character.
std::optional<Builder> read_whole_characters(std::string_view text) {
    if (auto builder = read(text)) return builder;
    const auto whole = with_whole_characters(std::string(text));
    return whole == text ? std::nullopt : read(whole);
}

}  // namespace

class Json::Writer {
  public:
    // Without an indent (-1), everything stands in one line.
    Writer(std::string& text, int indent) : text_(text), indent_(indent) {}

    void write(const Json& value) {
        if (value.is_null())
            text_ += "null";
        else if (value.is_boolean())
            text_ += value.get<bool>() ? "true" : "false";
        else if (value.keeps_digits())
            text_ += value.characters();
        else if (value.is_number_float())
            write_real(value.get<double>());
        else if (value.is_number_unsigned())
            write_whole(value.get<std::uint64_t>());
        else if (value.is_number())
            write_whole(value.get<std::int64_t>());
        else if (value.is_string())
            write_text(value.text());
        else if (value.is_array())
            write_list('[', value.elements(), ']', [&](const Json& element) { write(element); });
        else
            write_list('{', value.items(), '}', [&](const JsonMember& member) {
                write_text(member.key());
                text_ += indent_ < 0 ? ":" : ": ";
                write(member.value());
            });
    }

  private:
    void write_whole(auto number) {
        char digits[20];
        text_.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
    }

    void write_real(double number) {
        if (std::isfinite(number))
            append_real_text(text_, number);
        else
            text_ += "null";
    }

    void write_list(char open, const auto& items, char close, auto write_item) {
        text_ += open;
        ++depth_;
        for (const char* separator = ""; const auto& item : items) {
            text_ += separator;
            separator = ",";
            break_line();
            write_item(item);
        }
        --depth_;
        if (!items.empty()) break_line();
        text_ += close;
    }

    void break_line() {
        if (indent_ >= 0) text_.append("\n").append(static_cast<std::size_t>(depth_ * indent_), ' ');
    }

    void write_text(std::string_view text) {
        text_ += '"';
        for (;;) {
            const auto plain = std::ranges::find_if(text, is_escaped);
            text_.append(text.begin(), plain);
            if (plain == text.end()) break;
            write_escaped(*plain);
            text = {plain + 1, text.end()};
        }
        text_ += '"';
    }

    static bool is_escaped(char c) { return static_cast<unsigned char>(c) < 0x20 || c == '"' || c == '\\'; }

    void write_escaped(char c) {
        constexpr std::string_view kCharacters = "\"\\\b\f\n\r\t", kLetters = "\"\\bfnrt", kDigits = "0123456789abcdef";
        text_ += '\\';
        if (const auto place = kCharacters.find(c); place != kCharacters.npos)
            text_ += kLetters[place];
        else
            text_.append("u00").append(
                {kDigits[static_cast<std::size_t>(c) / 16], kDigits[static_cast<std::size_t>(c) % 16]});
    }

    std::string& text_;
    int indent_, depth_ = 0;
};

namespace {

// The unit that "\\uXXXX" stands for at the start of the text.
std::optional<unsigned> escaped_unit(std::string_view text) {
    unsigned unit = 0;
    if (!text.starts_with("\\u") || text.size() < 6) return std::nullopt;
    const auto end = std::from_chars(text.data() + 2, text.data() + 6, unit, 16);
    return end.ptr == text.data() + 6 ? std::optional(unit) : std::nullopt;
}

}  // namespace

std::optional<Json> parse_json(std::string_view text) {
    auto builder = read_whole_characters(text);
    return builder ? std::optional(builder->take()) : std::nullopt;
}

bool repeats_member(std::string_view text) {
    const auto builder = read_whole_characters(text);
    return builder && builder->repeats_member();
}

std::string with_whole_characters(std::string text) {
    std::string whole;
    std::size_t done = 0;
    for (auto at = text.find('\\'); at < text.size(); at = text.find('\\', at)) {
        const auto unit = escaped_unit(std::string_view(text).substr(at));
        if (!unit || *unit < 0xD800 || *unit > 0xDFFF) {
            at += 2;
            continue;
        }
        const auto next = escaped_unit(std::string_view(text).substr(std::min(at + 6, text.size())));
        if (*unit < 0xDC00 && next && *next >= 0xDC00 && *next <= 0xDFFF) {
            at += 12;
            continue;
        }
        whole.append(text, done, at - done).append("\\ufffd");
        done = at += 6;
    }
    return done == 0 ? text : whole.append(text, done);
}

std::string json_text(const Json& value, int indent) {
    std::string text;
    Json::Writer(text, indent).write(value);
    return valid_utf8(text) ? text : clean_utf8(text);
}

std::string bare_text(const Json& value) { return value.is_string() ? std::string(value.text()) : json_text(value); }

std::string text_or_empty(const Json& value) { return value.is_string() ? std::string(value.text()) : ""; }

const Json& member(const Json& value, std::string_view name) { return value.is_object() ? value[name] : kNull; }

Json member(Json&& value, std::string_view name) { return member(std::as_const(value), name); }

std::optional<std::vector<std::string>> text_list(const Json& value) {
    if (!value.is_array()) return std::nullopt;
    std::vector<std::string> texts;
    for (const auto& element : value.elements()) {
        if (!element.is_string()) return std::nullopt;
        texts.emplace_back(element.text());
    }
    return texts;
}

std::vector<std::string> stored_text_list(std::string_view text) {
    const auto value = parse_json(text);
    return value ? text_list(*value).value_or(std::vector<std::string>{}) : std::vector<std::string>{};
}

std::string text_list_json(std::span<const std::string> texts) { return json_text(texts); }

std::ostream& operator<<(std::ostream& out, const Json& value) { return out << json_text(value); }

}  // namespace tavro
