/*
 * Checks how policy specifications and the SQL conditions in them are read. parse_policy_spec
 * turns JSON into a spec and a list of errors, each with its path, and the tests compare the list
 * as text, so wording and order count. A team's policy lists what may be seen, while a client's
 * can only hide or mask. check_predicate puts the team's name and the reader into a condition and
 * refuses text that could end the expression; tables_named tells which tables a piece of SQL
 * reads.
 */
#include "policy/spec.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "policy/predicate.h"

namespace tavro {
namespace {

// The extension masks that the parser knows, each with its number of arguments.
const ScriptMasks kScripts = {{{"contacts.phone", 1}, {"contacts.domain", 0}}, nullptr};

// Gives one line for each error and an empty text for a spec that is accepted. The argument has to
// be valid JSON, since only the spec within it is under test.
std::string errors_of(PolicyKind kind, std::string_view spec) {
    std::string lines;
    for (const auto& error : parse_policy_spec(kind, parse_json(spec).value(), kScripts).errors)
        lines += error.path + ": " + error.message + "\n";
    return lines;
}

// Both views point into string literals. A text built at run time would have to outlive the case.
struct SpecCase {
    std::string_view spec;
    std::string_view errors;
};

void check_specs(PolicyKind kind, const std::vector<SpecCase>& cases) {
    for (const auto& [spec, errors] : cases) EXPECT_EQ(errors_of(kind, spec), errors) << spec;
}

TEST(PolicySpec, OfATeamIsAnAllowList) {
    const std::string long_name(64, 'a');
    // The parser goes on after an error, so one spec can give several. An empty allow-list is
    // valid and allows no column, but a table rule without any list is an error.
    check_specs(
        PolicyKind::team,
        {
            {R"([])", "$: the spec is a JSON object\n"},
            {R"({})", "$.tables: \"tables\" is required\n"},
            {R"({"tables": {}})", ""},
            {R"({"tables": {"t": {"columns": {}}}})", ""},
            {R"({"tables": [], "unlisted_tables": "hide"})",
             "$.unlisted_tables: unknown key (allowed here: scopes, tables)\n$.tables: an object {table: {..}}\n"},
            {R"({"tables": {"t": "hide", "_tavro_people": {"columns": {}}, "_Tavro_x": {"columns": {}}}})",
             "$.tables.t: an object {columns, ..}\n"
             "$.tables._tavro_people: a table name (letters, digits, _; never a _tavro table)\n"},
            {R"({"tables": {"t": {"columns": {"a": "allow", "b": "hide", "c": "show", "d": 1, "e-": "allow"}}}})",
             "$.tables.t.columns.c: 'show': expected \"allow\", \"hide\" or {\"mask\": name, \"args\": [..]}\n"
             "$.tables.t.columns.d: a rule is \"allow\", \"hide\" or {\"mask\": ..}\n"
             "$.tables.t.columns.e-: a column name\n"},
            {R"({"tables": {"t": {"rows": " "}}})",
             "$.tables.t.rows: a SQL predicate (text)\n"
             "$.tables.t.columns: an allow-list {column: \"allow\" | {mask..}}; a column that is absent is hidden\n"},
            // One mistake, two errors: what is in error counts as absent.
            {R"({"scopes": {"mine": {"key": "k", "from": " "}},
                 "tables": {"t": {"scope": "mine", "bind": "a", "columns": {}}}})",
             "$.scopes.mine.from: a SELECT returning ONE column (the keys of the scope) is required\n"
             "$.tables.t.scope: must name a scope declared in $.scopes\n"
             "$.tables.t: \"scope\" and \"bind\" go together: say which column (or mapping) holds the scope key\n"},
            {R"({"scopes": {"a b": 1, "c": 1, "d": {"from": "SELECT 1", "x": 1}}, "tables": {}})",
             "$.scopes.a b: a scope name is letters, digits and _\n"
             "$.scopes.c: {\"key\": .., \"from\": \"SELECT ..\"}\n"
             "$.scopes.d.x: unknown key (allowed here: key, from, description)\n"
             "$.scopes.d.key: \"key\" (the name of the key, e.g. customer_key) is required\n"},
            {R"({"scopes": {"s": {"key": "k", "from": "SELECT 1"}}, "tables": {
                 "a": {"scope": "s", "bind": {"via": {"table": "m", "match": [1, "x", "y"], "key": "k"}}, "columns": {}},
                 "b": {"scope": "s", "bind": {"via": {"table": "m", "match": ["x"], "key": "k"}}, "columns": {}},
                 "c": {"scope": "s", "bind": 3, "columns": {}}}})",
             "$.tables.b.bind.via: {\"table\": mapping table, \"match\": [column here, column in the mapping table], "
             "\"key\": column of the mapping table holding the scope key}\n"
             "$.tables.b: \"scope\" and \"bind\" go together: say which column (or mapping) holds the scope key\n"
             "$.tables.c.bind: a column name, or {\"via\": {table, match, key}}\n"
             "$.tables.c: \"scope\" and \"bind\" go together: say which column (or mapping) holds the scope key\n"},
            // A rule under a wrong name would not hold, and its table would show every row.
            {R"({"scopes": {"s": {"key": "k", "from": "SELECT 1"}}, "tables": {
                 "a": {"row": "id<3", "columns": {}},
                 "b": {"scope": "s", "columns": {}, "bind": {"rows": "id<3", "via":
                       {"table": "m", "match": ["x", "y"], "key": "k", "where": "x<3"}}}}})",
             "$.tables.a.row: unknown key (allowed here: scope, bind, rows, columns)\n"
             "$.tables.b.bind.rows: unknown key (allowed here: via)\n"
             "$.tables.b.bind.via.where: unknown key (allowed here: table, match, key)\n"},
        });
    // A table name may have 64 characters; 65 are refused.
    EXPECT_EQ(errors_of(PolicyKind::team, R"({"tables": {")" + long_name + R"(": {"columns": {}}}})"), "");
    EXPECT_NE(errors_of(PolicyKind::team, R"({"tables": {")" + long_name + R"(a": {"columns": {}}}})"), "");
}

TEST(PolicySpec, OfAClientOnlyTakesAway) {
    // A client's policy grants nothing, so "allow" is refused, and scopes and rows are unknown
    // keys. A whole table can be hidden with "hide", which a team's spec does not accept.
    check_specs(
        PolicyKind::client,
        {
            {R"({"tables": {"t": "hide"}, "unlisted_tables": "hide"})", ""},
            {R"({"tables": {"t": {"columns": {"a": "allow"}, "unlisted_columns": "show"}}, "unlisted_tables": 1})",
             "$.tables.t.unlisted_columns: \"keep\" (default) or \"hide\"\n"
             "$.tables.t.columns.a: 'allow': expected \"hide\" or {\"mask\": name, \"args\": [..]} (a client policy "
             "only removes or masks)\n"
             "$.unlisted_tables: \"keep\" (default) or \"hide\"\n"},
            {R"({"scopes": {}, "tables": {"t": {"rows": "1"}}})",
             "$.scopes: unknown key (allowed here: tables, unlisted_tables)\n"
             "$.tables.t.rows: unknown key (allowed here: columns, unlisted_columns)\n"
             "$.tables.t.columns: {column: \"hide\" | {mask..}}\n"},
        });
}

TEST(PolicySpec, NamesKnownMasksWithTheirArguments) {
    // Stands in the message for an unknown mask, in this order. For a name with a dot the
    // extensions follow it.
    const std::string registry =
        "first_name_only, initial, email_prefix, phone_last, year_only, bucket, redact_known, pseudonym";
    // Three kinds of names are told apart. A built-in mask has a fixed number of arguments, a name
    // with a dot is looked up in kScripts, and x_ marks a transform, which needs a name after the
    // prefix and takes up to 3 arguments. Whether the transform exists is not asked here.
    // Arguments that are not integers are dropped, hence the second error with "got 0";
    // 9223372036854775808 is one more than an int64 holds.
    const std::vector<std::pair<std::string, std::string>> cases = {
        {R"({"mask": "email_prefix", "args": [10]})", ""},
        {R"({"mask": "email_prefix", "args": [11]})", "c: argument of 'email_prefix' out of range\n"},
        {R"({"mask": "email_prefix"})", "c: mask 'email_prefix' takes 1 integer argument(s), got 0\n"},
        {R"({"mask": "bucket", "args": [1.5]})",
         "c.args: integers only\nc: mask 'bucket' takes 1 integer argument(s), got 0\n"},
        {R"({"mask": "bucket", "args": [9223372036854775808]})",
         "c.args: integers only\nc: mask 'bucket' takes 1 integer argument(s), got 0\n"},
        {R"({"mask": "initial", "args": 1, "x": 1})",
         "c.x: unknown key (allowed here: mask, args)\nc.args: an array of integers\n"},
        {R"({"args": []})", "c: \"mask\" (a name from the registry) is required\n"},
        {R"({"mask": "x_city", "args": [1, 2, 3]})", ""},
        {R"({"mask": "x_city", "args": [1, 2, 3, 4]})",
         "c: 'x_city': a transform takes at most 3 integer arguments (extension_transform_list)\n"},
        {R"({"mask": "x_"})", "c: 'x_': a transform takes at most 3 integer arguments (extension_transform_list)\n"},
        {R"({"mask": "contacts.phone", "args": [2]})", ""},
        {R"({"mask": "contacts.phone"})", "c: mask 'contacts.phone' takes 1 integer argument(s), got 0\n"},
        {R"({"mask": "contacts.name"})",
         "c: unknown mask 'contacts.name' (built-in: " + registry + "; extensions: contacts.phone, contacts.domain)\n"},
        {R"({"mask": "blur"})", "c: unknown mask 'blur' (registry: " + registry + ")\n"},
    };
    for (const auto& [mask, errors] : cases) {
        const auto found = errors_of(PolicyKind::client, R"({"tables": {"t": {"columns": {"c": )" + mask + "}}}}");
        std::string expected;
        // The cases begin their paths at the column, and each line gets the front part here. Every
        // line has to end in a line break: without one find gives npos, npos + 1 wraps to 0,
        // nothing is removed and the loop never ends.
        for (std::string_view rest = errors; !rest.empty(); rest.remove_prefix(rest.find('\n') + 1))
            expected += "$.tables.t.columns." + std::string(rest.substr(0, rest.find('\n') + 1));
        EXPECT_EQ(found, expected) << mask;
    }
}

TEST(PolicySpec, KeepsWhatItSays) {
    const auto parsed = parse_policy_spec(PolicyKind::team, *parse_json(R"({
        "scopes": {"mine": {"key": "k", "from": " SELECT id FROM main.owners "}},
        "tables": {"orders": {"scope": "mine", "bind": {"via": {"table": "links", "match": ["id", "order_id"], "key": "owner"}},
                              "rows": " total > 0 ", "columns": {"id": "allow", "total": {"mask": "bucket", "args": [10]}}}}
    })"),
                                          kScripts);
    // The checks below dereference what they look up, so a failed parse has to stop the test here.
    ASSERT_TRUE(parsed.errors.empty());
    // Blanks around the SELECT are cut off, as they are around the rows below.
    EXPECT_EQ(parsed.spec.scopes.at("mine"), "SELECT id FROM main.owners");
    const auto& orders = *parsed.spec.find("orders");
    // The first name in match is the column of the table itself, the second that of the mapping
    // table: id goes here, order_id to via->match.
    EXPECT_EQ(orders.binding->column, "id");
    EXPECT_EQ(orders.binding->via->match, "order_id");
    EXPECT_EQ(orders.rows, "total > 0");
    EXPECT_EQ(describe_column_rule(orders.columns.at("total")), "mask(bucket(10))");
}

TEST(PolicySpec, UndefinedTransformsAreFoundAnywhere) {
    const auto spec = *parse_json(R"({"tables": {"t": {"columns": {"a": {"mask": "x_city"}, "b": {"mask": "x_gone"}}}},
                                      "more": [1, {"mask": "x_"}]})");
    // This walks the raw JSON and not a parsed spec, so it finds masks under an unknown key and
    // inside an array too. The x_ is cut off before the comparison: x_city is the defined city,
    // and x_ alone leaves an empty name.
    EXPECT_EQ(undefined_transform_masks(spec, {"city"}),
              (std::vector<SpecError>{
                  {"spec.tables.t.columns.b", "no transform 'gone' is defined (extension_transform_list shows them)"},
                  {"spec.more[1]", "no transform '' is defined (extension_transform_list shows them)"}}));
}

// Turns both outcomes into text, so that one list of cases can hold either. An exception of
// another type is not caught and fails the test.
std::string predicate_or_refusal(std::string_view text, std::string_view team) {
    try {
        return check_predicate(text, team);
    } catch (const Error& error) {
        return std::string("refused: ") + error.what();
    }
}

TEST(Predicate, TakesTwoParametersAndNothingThatEndsTheExpression) {
    // Holds both kinds of quotes. As a value or within '..' its single quotes are doubled, within
    // ".." the double ones.
    const std::string_view team = "R'n'D \"x\"";
    // Text in quotes or [..] is left alone, so ';', ')' and -- may stand there. "1) OR (1" has as
    // many closing parentheses as opening ones and is still refused, because the first one closes
    // what was never opened; with parentheses put around it, it would end them early. 'x'' stays
    // open, since a doubled quote is a quote within the text. $person.email becomes a function
    // call, which would be mere text between quotes.
    const std::vector<std::pair<std::string_view, std::string_view>> cases = {
        {"owner = $person.email", "owner = tavro_person_email()"},
        {"team = $team", "team = 'R''n''D \"x\"'"},
        {"note = '$team'", "note = 'R''n''D \"x\"'"},
        {"\"$team\" = 1", "\"R'n'D \"\"x\"\"\" = 1"},
        {"note = ';' AND (a = ')' OR \"b(\" = [c(])", "note = ';' AND (a = ')' OR \"b(\" = [c(])"},
        {"a = 'it''s -- fine /* too */'", "a = 'it''s -- fine /* too */'"},
        {"owner = '$person.email'", "refused: $person.email stands without quotes: it is a value of its own"},
        {"a = 1;", "refused: ';' is not allowed"},
        {"a = 1 -- all", "refused: comments are not allowed"},
        {"a /* x */ = 1", "refused: comments are not allowed"},
        {"1) OR (1", "refused: unbalanced ')'"},
        {"(a = 1", "refused: unbalanced '('"},
        {"a = 'x''", "refused: unterminated quote"},
        {"a = `x", "refused: unterminated quote"},
        {"[a = 1", "refused: unterminated [..]"},
        {"a = '$5'", "refused: unknown parameter: only $person.email and $team exist"},
        {"a = $id", "refused: unknown parameter: only $person.email and $team exist"},
    };
    for (const auto& [text, result] : cases) EXPECT_EQ(predicate_or_refusal(text, team), result) << text;
    // A ] cannot be escaped within [..], so this name would end the brackets too soon.
    EXPECT_EQ(predicate_or_refusal("[$team]", "a]b"), "refused: the team's name cannot stand in [..]");
    // The team's name is never read again, whatever it holds.
    EXPECT_EQ(predicate_or_refusal("$team", "$person.email $5"), "'$person.email $5'");
}

TEST(Predicate, NamesATableInEveryWayThatSqlAllows) {
    // Names are found in lower case, so Keys counts as keys. A bare name after IN is a table, even
    // without a SELECT.
    for (const char* reads :
         {"SELECT a FROM Keys", "SELECT a FROM main . \"keys\"", "SELECT a FROM('keys')",
          "SELECT a FROM b JOIN(`keys`)", "SELECT a FROM b AS x,[keys]", "a NOT IN keys", "a IN main.keys"})
        EXPECT_TRUE(tables_named(reads).contains("keys")) << reads;
    // In parentheses after IN, keys is a column and 'keys' a value; neither reads a table.
    for (const char* other :
         {"keys = 1", "kind IN ('a', 'keys')", "a IN (keys)", "SELECT a, keys FROM b WHERE keys > 0"})
        EXPECT_FALSE(tables_named(other).contains("keys")) << other;
}

}  // namespace
}  // namespace tavro
