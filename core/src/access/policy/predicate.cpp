#include "policy/predicate.h"

#include "base/error.h"
#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

constexpr std::string_view kPerson = "$person.email";
constexpr std::string_view kTeam = "$team";
// The SQL function that gives the reader's address.
constexpr std::string_view kReader = "tavro_person_email";

// Reads a predicate in one pass. Errors about parameters are reported last, because an unclosed quote explains a stray
// "$" better.
class PredicateReader {
  public:
    PredicateReader(std::string_view text, std::string_view team) : rest_(text), team_(team) {}

    std::string read() {
        while (!rest_.empty()) read_next();
        if (quote_ == ']') throw Error("unterminated [..]");
        if (quote_) throw Error("unterminated quote");
        if (depth_ > 0) throw Error("unbalanced '('");
        if (unknown_parameter_) throw Error("unknown parameter: only $person.email and $team exist");
        if (quoted_person_) throw Error("$person.email stands without quotes: it is a value of its own");
        return std::move(rewritten_);
    }

  private:
    void read_next() {
        if (rest_.front() == '$') {
            read_parameter();
        } else if (quote_) {
            read_quoted();
        } else {
            read_plain();
        }
    }

    void read_parameter() {
        if (rest_.starts_with(kPerson)) {
            quoted_person_ |= quote_ != 0;
            replace(kPerson.size(), std::string(kReader) + "()");
        } else if (rest_.starts_with(kTeam)) {
            replace(kTeam.size(), quote_ ? quoted_team() : sql::literal(team_));
        } else {
            unknown_parameter_ = true;
            keep(1);
        }
    }

    std::string quoted_team() const {
        const std::string quote(1, quote_);
        if (quote_ == ']' && team_.find(']') != team_.npos) throw Error("the team's name cannot stand in [..]");
        return replace_all(team_, quote, quote + quote);
    }

    void read_quoted() {
        const bool closes = rest_.front() == quote_;
        const bool doubled = closes && quote_ != ']' && rest_.size() > 1 && rest_[1] == quote_;
        if (closes && !doubled) quote_ = 0;
        keep(doubled ? 2 : 1);
    }

    void read_plain() {
        if (rest_.starts_with("--") || rest_.starts_with("/*")) throw Error("comments are not allowed");
        switch (rest_.front()) {
            case ';':
                throw Error("';' is not allowed");
            case '\'':
            case '"':
            case '`':
                quote_ = rest_.front();
                break;
            case '[':
                quote_ = ']';
                break;
            case '(':
                ++depth_;
                break;
            case ')':
                if (--depth_ < 0) throw Error("unbalanced ')'");
                break;
            default:
                break;
        }
        keep(1);
    }

    void keep(std::size_t count) { replace(count, rest_.substr(0, count)); }

    void replace(std::size_t count, std::string_view replacement) {
        rewritten_ += replacement;
        rest_.remove_prefix(count);
    }

    std::string_view rest_;
    std::string_view team_;
    std::string rewritten_;
    char quote_ = 0;  // what ends the quoted part being read; 0 outside
    int depth_ = 0;
    bool unknown_parameter_ = false;
    bool quoted_person_ = false;
};

}  // namespace

std::string check_predicate(std::string_view text, std::string_view team) { return PredicateReader(text, team).read(); }

bool asks_who_reads(std::string_view predicate) { return ascii_lower(predicate).find(kReader) != std::string::npos; }

// The names of tables are plain words, and any kind of quote may stand around one. A predicate holds no comments.
std::set<std::string> tables_named(std::string_view predicate) {
    std::set<std::string> names;
    std::string previous, between;
    bool after_from = false;
    while (!predicate.empty()) {
        const auto word = ascii_lower(sql::leading_word(predicate));
        if (word.empty()) {
            between += predicate.front();
            predicate.remove_prefix(1);
            continue;
        }
        const auto follows = [&](char mark) { return between.find(mark) != between.npos; };
        if (previous == "from" || previous == "join" || previous == "main" || previous == "temp" ||
            (previous == "in" && !follows('(')) || (after_from && follows(',')))
            names.insert(word);
        after_from |= word == "from";
        predicate.remove_prefix(word.size());
        previous = word;
        between.clear();
    }
    return names;
}

}  // namespace tavro
