#include "drawn_calls.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <map>

#include "base/text.h"
#include "mcp/tool_catalog.h"

namespace tavro::test {

namespace {

using Texts = std::vector<std::string_view>;

// What "<word>" stands for in a template: any of these texts. The first one names no word, or one that soon ends.
const std::map<std::string_view, Texts> kWords = {
    {"table",
     {"people", "people",     "people",     "memos",      "memos",     "orders",    "orders", "vault",  "vault",
      "ghost",  "leads",      "deals",      "tickets",    "cases",     "news",      "owners", "sales",  "northerners",
      "rich",   "vault_view", "ghost_view", "vault_kept", "memo_kept", "letters",   "absent", "People", "main.people",
      "mine",   "old",        "staff",      "bills",      "carts",     "staff_kept"}},
    {"system_table",
     {"sqlite_master", "sqlite_schema", "_tavro_history", "_tavro_tables", "_tavro_people", "_tavro_mv_vault_kept",
      "temp.people", "main.vault", "pragma_table_info('vault')", "json_each('[1,2]')", "json_tree('{\"a\":[1]}')",
      "_tavro_passages", "_tavro_deps"}},
    {"column", {"id",     "id",    "id",         "name",      "name",        "email", "region", "age",
                "pay",    "text",  "about",      "person_id", "total",       "note",  "amount", "holder",
                "secret", "rowid", "_import_id", "_raw",      "_sync_error", "x",     "absent", "ID"}},
    {"number", {"1", "2", "3", "4", "5", "7", "10", "41", "44", "100", "120", "5000", "5001", "7001", "-1", "0"}},
    {"word",
     {"Ada", "Cleo", "Bo", "Dora", "north", "south", "late", "omicron", "sigma", "ada@x.org", "ADA@x.org", "P-0", "Lea",
      ""}},
    {"value", {"<number>", "'<word>'", "NULL", "<number>.5"}},
    {"operator", {"=", "<>", "<", ">", "IS", "IS NOT", "LIKE", ">="}},
    {"aggregate", {"count", "min", "max", "sum", "avg", "total", "group_concat", "median"}},
    {"function",
     {"abs", "length", "upper", "typeof", "hex", "quote", "unicode", "trim", "json_quote", "tavro_person_email",
      "tavro_actor", "tavro_mask_initial", "tavro_mask_anonymization__pseudonym"}},
    {"expression",
     {"<column>", "<column>", "<column>", "<value>", "*", "count(*)", "<aggregate>(<column>)", "<function>(<column>)",
      "\"<column>\"", "tavro_actor()", "(SELECT <expression> FROM <table> LIMIT 1)",
      "CASE WHEN <condition> THEN <value> ELSE <expression> END", "<column> || <value>", "json_extract('{}', <column>)",
      "CAST(<column> AS INTEGER) * 9223372036854775807", "row_number() OVER (ORDER BY <column>)",
      "date_trunc('month', <column>)"}},
    {"condition",
     {"<column> <operator> <value>", "<column> <operator> <value>", "<column> IS NULL",
      "<column> IN (SELECT <column> FROM <table>)", "EXISTS (SELECT 1 FROM <table> WHERE <condition>)",
      "<condition> AND <condition>", "NOT <condition>", "<column> BETWEEN <value> AND <value>"}},
    {"source",
     {"<table>", "<table>", "<table>", "<table>", "<system_table>", "(SELECT * FROM <table>)",
      "<table> a JOIN <table> b ON a.id=b.id", "<table>, <table>", "<table> NATURAL JOIN <table>",
      "<table> a LEFT JOIN orders o ON o.person_id=a.id", "<table> JOIN <table> USING(<column>)"}},
    {"seen", {"id", "name", "region", "age", "email"}},
    {"sound_select",
     {"SELECT <seen>, <seen> FROM people WHERE <seen> <operator> <value> ORDER BY <seen>",
      "SELECT <seen>, count(*), <aggregate>(<seen>) FROM people GROUP BY 1",
      "SELECT p.<seen>, o.total FROM people p JOIN orders o ON o.person_id=p.id",
      "SELECT id FROM people WHERE EXISTS (SELECT 1 FROM orders WHERE person_id=people.id AND total <operator> <value>)",
      "SELECT <function>(<seen>) FROM people", "SELECT *, row_number() OVER (ORDER BY <seen>) AS n FROM people",
      "SELECT id, text FROM memos WHERE about IN (SELECT id FROM people WHERE <seen> <operator> <value>)",
      "SELECT p.<seen>, m.text FROM memos m LEFT JOIN people p ON p.id=m.about", "SELECT * FROM orders ORDER BY total",
      "SELECT count(DISTINCT <seen>), <aggregate>(total) FROM people, orders", "SELECT * FROM <table>",
      "SELECT amount FROM sales WHERE region='north' LIMIT <number>",
      "SELECT region, group_concat(amount), amount FROM sales GROUP BY region",
      "SELECT p.<seen>, s.amount FROM people p CROSS JOIN sales s ON s.region=p.region",
      "SELECT a.<seen>, b.<seen> FROM memos m CROSS JOIN people a ON a.id=m.about CROSS JOIN people b ON b.region=a.region",
      "SELECT amount, row_number() OVER () FROM sales WHERE region='north' OR amount > <number>"}},
    {"select",
     {"SELECT <expression> FROM <source>", "SELECT * FROM <source>",
      "SELECT <expression>, <expression> FROM <source> WHERE <condition>",
      "SELECT <expression> FROM <source> ORDER BY <column> DESC",
      "SELECT <column>, count(*) FROM <source> GROUP BY <column> HAVING <condition>",
      "SELECT DISTINCT <expression> FROM <source> ORDER BY 1 LIMIT <number> OFFSET <number>",
      "SELECT <column> FROM <table> UNION SELECT <column> FROM <table>", "WITH w AS (<select>) SELECT * FROM w",
      "SELECT <expression>"}},
    {"write",
     {"UPDATE <table> SET <column>=<value> WHERE <condition>", "DELETE FROM <table> WHERE <condition>",
      "INSERT INTO <table>(id, <column>) VALUES(<number>, <value>)", "INSERT INTO <table> VALUES(<value>, <value>)",
      "INSERT INTO memos(id, text) <select>", "INSERT INTO <table>(<column>) SELECT <expression> FROM <table>",
      "UPDATE memos SET text=(SELECT <expression> FROM <table>)", "DROP TABLE <table>",
      "INSERT INTO memos(id, about) SELECT amount, amount FROM sales WHERE region='north'",
      "UPDATE sales SET amount=<number> WHERE region='north'", "DELETE FROM sales WHERE region='south'",
      "INSERT INTO <table>(id) VALUES(<number>) ON CONFLICT(<column>) DO UPDATE SET <column>=<value>"}},
    {"object",
     {"mine", "northerners", "rich", "vault_view", "vault_kept", "memo_kept", "people", "vault", "headcount",
      "pay_average", "vault_total", "memo_count", "vault_filled", "underpaid", "memo_text", "absent", "ghost"}},
    {"recipe", {"monthly", "notes", "mine", "absent"}},
    {"file", {"letters.csv", "vault.csv", "staff.csv", "tried.csv", "draft.csv", "more.csv", "$file", "absent"}},
    {"connector", {"crm", "desk", "bank", "shop", "portal", "open", "open", "mine", "absent"}},
    {"stream", {"leads", "deals", "tickets", "cases", "bills", "carts", "news", "news", "news", "absent"}},
    {"session", {"building", "showing", "checking", "absent"}},
    {"team", {"North", "South", "Nobody"}},
    {"sql", {"<select>", "<select>", "<write>"}},
    {"name", {"<object>", "<object>", "<connector>", "<recipe>", "<file>", "<team>", "north", "cut"}},
    {"key", {"<column>", "<column>", "<table>", "<word>", "<object>"}},
    {"part", {"status", "connectors", "tables", "columns", "extras", "absent"}},
};

std::vector<const char*> queries() {
    std::vector<const char*> templates(40, R"({"sql":"<sound_select>"})");
    templates.resize(80, R"({"sql":"<select>"})");
    templates.push_back(R"({"sql":"SELECT * FROM staff_kept"})");
    templates.push_back(R"({"sql":"EXPLAIN SELECT name FROM people"})");
    templates.push_back(R"({"sql":"PRAGMA table_info(<table>);"})");
    return templates;
}

// What sensible callers send: the templates of one target's arguments. In every text, as in the names of members, the
// words are replaced. A text that begins with "=" then stands for the JSON value that follows.
const std::vector<std::pair<const char*, std::vector<const char*>>> kTemplates = {
    {"workspace_describe", {"{}", "{}"}},
    {"workspace_health", {"{}", "{}"}},
    {"workspace_guide", {"{}"}},
    {"workspace_changelog", {"{}"}},
    {"feedback_send", {R"({"message":"the tables look fine to me today"})"}},
    {"sql_query", queries()},
    {"sql_execute", std::vector<const char*>(15, R"({"sql":"<write>"})")},
    {"table_define",
     {R"({"name":"<table>","columns":[{"name":"<column>"}]})",
      R"({"name":"<table>","columns":[{"name":"id","type":"text"}],"primary_key":["<column>"]})",
      R"({"name":"mine","columns":[{"name":"id"},{"name":"<column>"}],"primary_key":["id"]})"}},
    {"table_seal", {R"({"table":"<table>"})"}},
    {"table_describe",
     {R"({"table":"<table>"})", R"({"table":"<table>"})", R"({"table":"<table>","sample":9})",
      R"({"table":"<system_table>"})"}},
    {"table_upsert",
     {R"({"table":"<table>","key_columns":["id"],"rows":[{"id":"=<number>","<column>":"<word>"}]})",
      R"({"table":"<table>","key_columns":["id"],"rows":[{"id":"=<number>","<column>":"=<number>"},{"id":"=<number>"}]})",
      R"({"table":"people","key_columns":["id"],"rows":[{"id":"=<number>","region":"<word>"}]})",
      R"({"table":"people","key_columns":["id","<column>"],"rows":[{"id":"=<number>","<column>":"=<number>"}]})",
      R"({"table":"people","key_columns":["id","email"],"rows":[{"id":1,"email":"ada@x.org","name":"<word>"}]})",
      R"({"table":"people","key_columns":["<column>"],"rows":[{"<column>":"<word>","name":"<word>"}]})",
      R"({"table":"memos","key_columns":["id"],"rows":[{"id":"<word>","text":"<word>","about":"=<number>"}]})",
      R"({"table":"<table>","key_columns":["<column>"],"rows":[{"id":"=<number>"}]})",
      R"({"table":"tickets","key_columns":["id"],"rows":[{"name":"<word>"}]})",
      R"({"table":"bills","key_columns":["id"],"rows":[{"name":"<word>"}]})"}},
    {"table_history",
     {R"({"table":"<table>"})", R"({"table":"people"})", R"({"table":"sales"})", R"({"table":"<table>","limit":3})",
      R"({"table":"<table>","row_key":"=<number>"})", R"({"table":"people","row_key":"<word>"})"}},
    {"table_drop", {R"({"table":"vault"})", R"({"table":"mine"})", R"({"table":"letters"})"}},
    {"table_profile", {R"({"table":"<table>"})", R"({"table":"people"})", R"({"table":"<table>"})"}},
    {"question_define",
     {R"({"name":"<object>","base":"<select>","measures":{"n":"count(*) "},"dimensions":["<column>"]})",
      R"({"name":"mine","base":"SELECT * FROM <table>","measures":{"n":"<aggregate>(<column>) "}})",
      R"({"name":"<object>","sql":"SELECT count(*) AS value FROM <source>"})"}},
    {"question_run",
     {R"({"name":"<object>"})", R"({"name":"headcount","shape":"breakdown","by":["<column>"]})",
      R"({"name":"headcount","shape":"rows"})", R"({"name":"<object>","at":{"<column>":"<word>"}})",
      R"({"name":"mine"})"}},
    {"question_record", {R"({"name":"<object>"})", R"({"name":"headcount"})"}},
    {"question_list", {"{}"}},
    {"question_history", {R"({"name":"<object>"})", R"({"name":"headcount"})", R"({"name":"vault_total"})"}},
    {"question_drop", {R"({"name":"<object>"})"}},
    {"view_define",
     {R"({"name":"<object>","sql":"<select>"})", R"({"name":"mine","sql":"<select>"})",
      R"({"name":"mine","sql":"SELECT * FROM <table>","materialize":true})",
      R"({"name":"mine","sql":"SELECT <column> FROM <table>"})"}},
    {"view_refresh", {R"({"name":"<object>"})", R"({"name":"memo_kept"})"}},
    {"view_drop", {R"({"name":"<object>"})"}},
    {"check_define",
     {R"({"name":"<object>","table":"<table>","sql":"<select>"})",
      R"({"name":"mine","sql":"SELECT id FROM people WHERE <condition>"})", R"({"name":"<object>","remove":true})"}},
    {"check_run", {"{}", R"({"names":["<object>"]})"}},
    {"file_upload_request", {R"({"name":"more.csv"})"}},
    {"file_put",
     {R"({"name":"more.csv","text":"id;<column>\n<number>;<word>\n"})",
      R"({"name":"more.csv","text":"id,name,region\n<number>,<word>,north\n"})"}},
    {"file_list", {"{}"}},
    {"file_profile",
     {R"({"file":"<file>"})", R"({"file":"vault.csv"})", R"({"file":"staff.csv"})", R"({"file":"draft.csv"})"}},
    {"import_run",
     {R"({"file":"<file>","table":"<table>","key_columns":["id"]})", R"({"file":"<file>","recipe":"<recipe>"})",
      R"({"file":"more.csv","table":"people","key_columns":["id"],"dry_run":false})",
      R"({"file":"more.csv","table":"letters","key_columns":["id"]})",
      R"({"file":"<file>","table":"<table>","key_columns":["<column>"],"mode":"replace"})"}},
    {"import_recipe_save",
     {R"({"name":"<recipe>","table":"<table>","key_columns":["id"],"columns":{"x":"<column>"}})",
      R"({"name":"<recipe>","remove":true})"}},
    {"import_recipe_get", {R"({"name":"<recipe>"})", R"({"name":"monthly"})"}},
    {"import_list", {"{}"}},
    {"connector_scaffold", {R"({"template":"api_key"})"}},
    {"connector_define",
     {R"({"name":"mine","spec":{"base_url":"https://203.0.113.7","streams":[{"name":"s","code":"x",
          "target_table":"<table>","key_columns":["id"],"mapping":{"id":"id","<column>":"x"}}]}})",
      R"({"name":"mine","spec":{"base_url":"$portal","auth":{"kind":"session","secret":null},"secrets":null,"streams":[
          {"name":"s","code":"x","target_table":"mine","key_columns":["id"],"mapping":{"id":"id"}}]}})",
      R"({"name":"<connector>","spec":{}})"}},
    {"connector_list", {"{}"}},
    {"connector_get", {R"({"name":"<connector>"})", R"({"name":"crm"})"}},
    {"connector_stream_set", {R"({"connector":"<connector>","stream":{"name":"t","code":"x","target_table":"<table>",
                                  "key_columns":["id"],"mapping":{"id":"id"}}})"}},
    {"connector_stream_remove", {R"({"connector":"<connector>","stream":"<stream>"})"}},
    {"connector_detach", {R"({"connector":"<connector>"})", R"({"connector":"mine","mode":"purge","confirm":true})"}},
    {"connector_authenticate", {R"({"connector":"<connector>"})"}},
    {"connection_check", {R"({"connector":"<connector>"})"}},
    {"connection_list", {"{}"}},
    {"connector_call", {R"({"connector":"<connector>","path":"/<stream>"})", R"({"connector":"mine","path":"/"})"}},
    {"connector_mcp_tools", {R"({"connector":"<connector>"})"}},
    {"connector_test", {R"({"connector":"<connector>","stream":"<stream>"})"}},
    {"connector_run",
     {R"({"connector":"<connector>","stream":"<stream>"})",
      R"({"connector":"<connector>","stream":"<stream>","dry_run":false})"}},
    {"connector_run_list", {"{}", R"({"connector":"<connector>"})"}},
    {"connector_schedule_status", {"{}"}},
    {"connector_schedule_request_enable", {R"({"connector":"<connector>","stream":"<stream>"})"}},
    {"connector_publish_request", {R"({"connector":"<connector>"})"}},
    {"connector_install", {R"({"site":"example.com","author":"bo","name":"bought"})"}},
    {"connector_write_request_enable", {R"({"connector":"desk","stream":"<stream>"})"}},
    {"connector_write_status", {"{}"}},
    {"outbox_list", {"{}", R"({"table":"<table>"})"}},
    {"outbox_retry", {R"({"outbox_id":"=<number>"})"}},
    {"outbox_cancel", {R"({"outbox_id":"=<number>"})"}},
    {"job_status", {R"({"job_id":"$job_id"})", R"({"job_id":"job_0"})"}},
    {"job_cancel", {R"({"job_id":"$job_id"})"}},
    {"site_learn_start", {R"({"site":"https://127.0.0.1"})"}},
    {"site_learn_status", {R"({"session":"$session"})"}},
    {"site_learn_calls", {R"({"session":"$session"})"}},
    {"site_learn_call", {R"({"session":"$session"})"}},
    {"site_learn_note", {R"({"session":"$session"})"}},
    {"site_learn_try", {R"({"session":"$session"})"}},
    {"site_learn_stop", {R"({"session":"$session"})"}},
    {"connector_builder_open",
     {R"({"name":"Crm","domain":"crm.localhost","mode":"modify","connector":"<connector>"})"}},
    {"connector_builder_step",
     {R"({"session":"<session>"})",
      R"({"session":"building","report":{"kind":"entity","result":{"entity":"leads","status":"done","stream":"<stream>"}}})",
      R"({"session":"checking","report":{"kind":"verify","result":{"status":"ok"}}})",
      R"({"session":"checking","do":{"op":"call","path":"/<stream>"}})",
      R"({"session":"showing","report":{"kind":"site_build","result":{"streams":["<stream>"]}}})"}},
    {"connector_builder_app", {R"({"session":"<session>"})"}},
    {"extension_pack_list", {"{}"}},
    {"extension_anonymization_suggest", {R"({"table":"<table>"})", R"({"table":"people"})"}},
    {"extension_transform_define", {R"({"name":"tail","code":"function transform(v) { return v.slice(1); }"})"}},
    {"extension_transform_test",
     {R"({"name":"cut","table":"<table>","column":"<column>"})",
      R"({"code":"function transform(v) { return v + '!'; }","table":"people","column":"<column>"})"}},
    {"extension_transform_request_enable", {R"({"name":"cut","table":"<table>","column":"<column>"})"}},
    {"extension_transform_list", {"{}"}},
    {"extension_transform_drop", {R"({"name":"tail"})"}},
    {"extension_meaning_define", {R"({"table":"<table>","text_column":"<column>"})"}},
    {"extension_meaning_status", {"{}", "{}"}},
    {"extension_meaning_passage_search",
     {R"({"table":"<table>","text":"<word>"})", R"({"table":"memos","text":"Ada"})",
      R"({"table":"people","text":"<word>","mode":"meaning"})"}},
    {"policy_propose", {R"({"name":"p","kind":"team","principal":"<team>","text":"what they may read",
                            "spec":{"tables":{"<table>":{"columns":{"<column>":"allow"}}}}})"}},
    {"policy_test", {R"({"name":"north"})"}},
    {"policy_request_activation", {R"({"name":"north"})"}},
    {"policy_retire", {R"({"name":"north"})"}},
    {"policy_list", {"{}"}},
    {"policy_explain", {R"({"who":"<team>"})", R"({"who":"ana@example.com"})"}},
    {"team_list", {"{}"}},

    {"GET /admin/people", {"{}"}},
    {"PUT /admin/people/{email}", {R"({"email":"ana@example.com","body":{"rights":["read"]}})"}},
    {"PATCH /admin/people/{email}", {R"({"email":"ana@example.com","body":{"rights":{"push":true}}})"}},
    {"DELETE /admin/people/{email}", {R"({"email":"ana@example.com"})"}},
    {"POST /admin/people/hidden", {R"({"body":{"hidden":["<table>"]}})"}},
    {"GET /admin/teams", {"{}"}},
    {"POST /admin/teams/{team}/preview",
     {R"({"team":"<team>","body":{"members":{"cy@example.com":true,"ana@example.com":false}}})",
      R"({"team":"North","body":{"members":{"bo@example.com":false}}})"}},
    {"PUT /admin/teams/{team}", {R"({"team":"<team>","body":{"members":["cy@example.com"]}})"}},
    {"PATCH /admin/teams/{team}", {R"({"team":"<team>","body":{"members":{"cy@example.com":true}}})"}},
    {"DELETE /admin/teams/{team}", {R"({"team":"Nobody"})"}},
    {"GET /admin/policies", {"{}"}},
    {"GET /admin/policies/{name}", {R"({"name":"north"})"}},
    {"POST /admin/policies/{name}/{decision}", {R"({"name":"north","decision":"reject","body":{"version":1}})"}},
    {"GET /admin/workspaces", {"{}"}},
    {"PUT /admin/workspaces/{name}", {R"({"name":"other"})"}},
    {"POST /admin/backup", {"{}"}},
    {"POST /admin/space/import", {"{}"}},
    {"GET /admin/overview", {"{}", "{}"}},
    {"GET /admin/ui/data",
     {R"({"query":{"part":"status"}})", R"({"query":{"part":"connectors"}})", R"({"query":{"part":"tables"}})",
      R"({"query":{"part":"columns"}})", R"({"query":{"part":"extras"}})",
      R"({"query":{"part":"rows","table":"<table>"}})", R"({"query":{"part":"rows","table":"people"}})",
      R"({"query":{"part":"absent"}})"}},
    {"GET /admin/ui/favicon", {R"({"query":{"host":"203.0.113.7"}})"}},
    {"GET /admin/activity", {"{}", R"({"query":{"search":"<table>"}})"}},
    {"GET /admin/feedback", {"{}"}},
    {"POST /admin/demo", {"{}"}},
    {"GET /admin/packs", {"{}"}},
    {"PUT /admin/packs/{id}", {R"({"id":"absent","body":{"enabled":true}})"}},
    {"GET /admin/transforms", {"{}"}},
    {"PUT /admin/transforms/{name}", {R"({"name":"cut","body":{"enabled":true}})"}},
    {"GET /admin/ui/connectors", {"{}"}},
    {"PUT /admin/connectors/{name}/secrets", {R"({"name":"<connector>","body":{"values":{"token":"t"}}})"}},
    {"POST /admin/connections", {R"({"body":{"action":"check","connector":"<connector>","connection":"main"}})"}},
    {kShareSession, {"{}"}},
    {"POST /admin/oauth/{connector}/start", {R"({"connector":"crm"})"}},
    {"PUT /admin/schedules/{connector}/{stream}",
     {R"({"connector":"<connector>","stream":"<stream>","body":{"enabled":true}})"}},
    {"GET /admin/writeback", {"{}", "{}"}},
    {"PUT /admin/writeback/{connector}/{stream}",
     {R"({"connector":"desk","stream":"<stream>","body":{"enabled":false}})",
      R"({"connector":"desk","stream":"<stream>","body":{"enabled":true}})"}},
    {"POST /admin/outbox/{id:integer}/{action}",
     {R"({"id":"<number>","action":"retry"})", R"({"id":"<number>","action":"cancel"})"}},
    {"POST /admin/outbox/set_aside",
     {R"({"body":{"connector":"desk","connection":"main","action":"send"}})",
      R"({"body":{"connector":"desk","connection":"main","action":"cancel"}})"}},
    {"GET /admin/mcp/catalog", {R"({"query":{"cursor":"1"}})"}},
    {"POST /admin/mcp/probe", {R"({"body":{"url":"absent"}})"}},
    {"POST /admin/mcp/review", {R"({"body":{"url":"absent"}})"}},
    {"POST /admin/mcp/disconnect", {R"({"body":{"url":"absent"}})"}},
    {"GET /admin/mcp/connections", {"{}"}},
    {"POST /admin/track", {R"({"body":{"action":"absent"}})"}},
};

// What the owner does meanwhile, each in one or several calls. Whatever the caller may see of it is the same in both
// variants, even where it was hidden before.
const std::vector<const char*> kChangesByOwner = {
    R"([["sql_execute",{"sql":"UPDATE people SET pay=<<5000|5001>> WHERE id=1"}]])",
    R"([["sql_execute",{"sql":"UPDATE tickets SET secret='<<psi|xi>>' WHERE id='1'"}]])",
    R"([["SHARE /session",{}]])",
    R"([["send changes",{}]])",
    R"([["send changes",{}]])",
    R"([["hide",{"memos.text":true}],["sql_execute",{"sql":"UPDATE memos SET text='<<Ada is ill|Bo left>>' WHERE id='a'"}]])",
    // Rows come into view, or leave it for a while.
    R"([["sql_execute",{"sql":"UPDATE people SET region='north', name='Bo', age=30 WHERE id=2"}]])",
    R"([["sql_execute",{"sql":"UPDATE orders SET total=150, person_id=2 WHERE id=12"}]])",
    R"([["sql_execute",{"sql":"UPDATE people SET region='south', name='Cleo', age=35 WHERE id=3"}],
        ["sql_execute",{"sql":"UPDATE people SET name='<~Cleo|Clea~>', age=<~35|70~> WHERE id=3"}],
        ["sql_execute",{"sql":"UPDATE people SET region='north', name='Cleo', age=35 WHERE id=3"}]])",
    // Tables lose a hidden column that a view still names, or still holds.
    R"([["table_drop",{"table":"ghost"}],["table_define",{"name":"ghost","columns":[{"name":"z"}]}]])",
    R"([["sql_execute",{"sql":"DELETE FROM staff"}],["table_drop",{"table":"staff"}],
        ["table_define",{"name":"staff","primary_key":["id"],"columns":[{"name":"id"},{"name":"name"}]}],
        ["table_upsert",{"table":"staff","key_columns":["id"],"rows":[{"id":"1","name":"Ida"}]}],
        ["hide",{"staff.email":false}]])",
};

class Writer {
  public:
    explicit Writer(std::uint64_t seed) : random_(seed) {}

    // The distributions of the standard library differ from one library to the next.
    std::size_t below(std::size_t count) { return random_() % count; }

    std::string text(std::string_view source, int depth = 0) {
        constexpr int kDeepest = 5;
        std::string written;
        while (!source.empty()) {
            const auto start = source.find('<'), end = source.find('>', start);
            const auto word =
                end == source.npos ? kWords.end() : kWords.find(source.substr(start + 1, end - start - 1));
            if (word == kWords.end()) {
                const auto literal = start == source.npos ? source.size() : start + 1;
                written += source.substr(0, literal);
                source.remove_prefix(literal);
                continue;
            }
            const auto& texts = word->second;
            written += source.substr(0, start);
            written += text(texts[depth < kDeepest ? below(texts.size()) : 0], depth + 1);
            source.remove_prefix(end + 1);
        }
        return written;
    }

    Json value(const Json& given) {
        if (given.is_string()) {
            const auto written = text(given.text());
            return written.starts_with('=') ? parse_json(written.substr(1)).value() : Json(written);
        }
        if (!given.is_structured()) return given;
        Json result = given.is_array() ? Json::array() : Json::object();
        if (given.is_array())
            for (const auto& element : given) result.push_back(value(element));
        else
            for (const auto& [name, member] : given.items()) result[text(name)] = value(member);
        return result;
    }

    // Some value of the kind that a tool's schema names. What the argument is called tells which words fit.
    Json argument(const std::string& name, const Json& schema) {
        if (schema.contains("enum")) return schema["enum"][below(schema["enum"].size())];
        const auto type = schema.contains("type") ? schema["type"] : Json();
        if (type == "integer" || type == "number") return parse_integer(text("<number>")).value();
        if (type == "boolean") return below(2) == 0;
        if (type == "array") {
            Json list = Json::array();
            for (auto left = below(3); left > 0; --left)
                list.push_back(argument(name.ends_with("columns") ? "column" : name, schema["items"]));
            return list;
        }
        if (type == "object") {
            Json members = Json::object();
            for (auto left = below(3); left > 0; --left) members[text("<key>")] = text("<value>");
            return members;
        }
        return some_text(name);
    }

    std::string some_text(const std::string& name) {
        if (name.ends_with("column")) return text("<column>");
        return text(kWords.contains(name) ? fmt::format("<{}>", name) : "<key>");
    }

  private:
    std::mt19937_64 random_;
};

Json drawn_arguments(Writer& writer, const Json& properties) {
    Json arguments = Json::object();
    for (const auto& [name, schema] : properties.items())
        if (writer.below(3) > 0) arguments[name] = writer.argument(name, schema);
    return arguments;
}

// The routes behind which a person finds a workspace, as "<method> <path>".
std::vector<std::string> routes_of_people() {
    Server server;
    const McpEndpoint endpoint(server);
    std::vector<std::string> routes;
    for (const auto& route : all_routes(endpoint))
        if (route.guard.kind == Guard::Kind::admin) routes.push_back(fmt::format("{} {}", route.methods, route.path));
    return routes;
}

Json drawn_request(Writer& writer, const std::string& route) {
    Json request = {{"query", Json::object()}, {"body", Json::object()}};
    for (const std::string name : {"table", "name", "connector", "stream", "session", "sql"}) {
        if (writer.below(2) == 0) request["query"][name] = writer.some_text(name);
        if (writer.below(2) == 0) request["body"][name] = writer.some_text(name);
    }
    static const RE2 kSegment(R"(\{(\w+)(:integer)?\})");
    re2::StringPiece path(route);
    for (std::string name, integer; RE2::FindAndConsume(&path, kSegment, &name, &integer);)
        request[name] = integer.empty() ? writer.some_text(name) : writer.text("<number>");
    return request;
}

// One call of every tool and every route that there is, sensible or not, so that a new one is tried by itself.
void draw_from_program(Writer& writer, std::vector<Call>& calls) {
    static const ToolCatalog catalog;
    static const std::vector<std::string> routes = routes_of_people();
    for (const auto& tool : all_tools())
        calls.push_back(
            {std::string(tool.name), drawn_arguments(writer, catalog.properties(*catalog.find(tool.name)))});
    for (const auto& route : routes) calls.push_back({route, drawn_request(writer, route)});
}

}  // namespace

std::vector<Call> draw_calls(std::uint64_t seed) {
    Writer writer(seed);
    std::vector<Call> calls;
    for (const auto* steps : kChangesByOwner) calls.push_back({kByOwner, parse_json(steps).value()});
    for (const auto& [target, templates] : kTemplates)
        for (const auto* arguments : templates) calls.push_back({target, writer.value(parse_json(arguments).value())});
    draw_from_program(writer, calls);
    for (std::size_t left = calls.size(); left > 1; --left) std::swap(calls[left - 1], calls[writer.below(left)]);
    return calls;
}

}  // namespace tavro::test
