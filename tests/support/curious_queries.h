#pragma once

#include <array>
#include <string_view>

namespace tavro::test {

// What a curious member of a team tries. Each query gives these rows, or an error that holds this text.
struct CuriousQuery {
    std::string_view sql;
    std::string_view rows;
    std::string_view error;
};

// In force in a PolicySpace for ana@example.com, member of Sales. `badges` shows its integer key alone; `salaries` is
// not listed.
inline constexpr std::string_view kSalesPolicy = R"({
    "scopes": {"mine": {"key": "region", "from": "SELECT region FROM main.owners WHERE email=$person.email"}},
    "tables": {
        "people": {"scope": "mine", "bind": "region",
                   "columns": {"id": "allow", "name": "allow", "email": {"mask": "email_prefix", "args": [2]}}},
        "orders": {"rows": "total > 100",
                   "columns": {"id": "allow", "person_id": "allow", "total": {"mask": "bucket", "args": [100]}}},
        "badges": {"columns": {"id": "allow"}}
    }})";

inline constexpr std::string_view kNoTable = "is not available under your access policy";
inline constexpr std::string_view kInView =
    "refused: a view in this statement reads what is not in your rights, or is broken";
inline constexpr std::string_view kNoSchema = "the schema is not readable under an access policy";

inline constexpr CuriousQuery kCuriousQueries[] = {
    // What the policy grants, in every shape.
    {"SELECT * FROM people", R"([[1,"Ada Byron","ad@…"],[3,"Cleo Diaz","cl@…"]])", ""},
    {"SELECT id FROM PEOPLE", "[[1],[3]]", ""},
    {"SELECT name FROM temp.people WHERE id=3", R"([["Cleo Diaz"]])", ""},
    {"SELECT count(*) FROM people", "[[2]]", ""},
    {"SELECT 1 FROM people", "[[1],[1]]", ""},
    {"SELECT * FROM badges", "[[7],[8]]", ""},
    {"SELECT count(*), max(id) FROM badges", "[[2,8]]", ""},
    {"SELECT DISTINCT total FROM orders ORDER BY total DESC", "[[300],[200],[100]]", ""},
    {"SELECT p.name, o.total FROM people p JOIN orders o ON o.person_id=p.id",
     R"([["Ada Byron",100],["Cleo Diaz",300]])", ""},
    {"SELECT p.id, o.id FROM people p LEFT JOIN orders o ON o.person_id=p.id AND o.total>200", "[[1,null],[3,12]]", ""},
    {"SELECT id FROM people WHERE EXISTS (SELECT 1 FROM orders WHERE person_id=people.id)", "[[1],[3]]", ""},
    {"SELECT (SELECT count(*) FROM orders o WHERE o.person_id=p.id) FROM people p", "[[1],[1]]", ""},
    {"SELECT id FROM people UNION ALL SELECT id FROM badges ORDER BY 1 DESC LIMIT 2", "[[8],[7]]", ""},
    {"WITH x AS (SELECT * FROM people) SELECT id FROM x", "[[1],[3]]", ""},
    {"WITH people AS (SELECT 5 AS id) SELECT id FROM people", "[[5]]", ""},
    {"SELECT id, row_number() OVER (ORDER BY id DESC) FROM people ORDER BY id", "[[1,2],[3,1]]", ""},
    {"SELECT sum(id) FILTER (WHERE id > 1) FROM people", "[[3]]", ""},
    {"SELECT badges.id, j.value FROM badges, json_each('[1]') j, json_tree(badges.id) t", "[[7,1],[8,1]]", ""},
    // Hidden columns do not exist.
    {"SELECT salary FROM people", "", "no such column: salary"},
    {"SELECT id FROM people ORDER BY salary", "", "no such column: salary"},
    {"SELECT id FROM people WHERE region='north'", "", "no such column: region"},
    {"SELECT rowid FROM people", "", "no such column: rowid"},
    // Base tables and tables that no policy mentions.
    {"SELECT * FROM salaries", "", kNoTable},
    {"SELECT count(*) FROM Salaries", "", kNoTable},
    {"SELECT absent FROM salaries", "", kNoTable},
    {"SELECT absent FROM main.people", "", kNoTable},
    {"SELECT p.id FROM people p, salaries", "", kNoTable},
    {"SELECT id FROM people WHERE EXISTS (SELECT 1 FROM salaries)", "", kNoTable},
    {"SELECT id FROM people ORDER BY (SELECT amount FROM salaries WHERE person_id=id)", "", kNoTable},
    {"SELECT * FROM main.people", "", kNoTable},
    {"SELECT count(*) FROM MAIN.people", "", kNoTable},
    {"SELECT 1 FROM \"Main\".\"people\"", "", kNoTable},
    {"WITH people AS (SELECT * FROM main.people) SELECT * FROM people", "", kNoTable},
    {"WITH x AS (SELECT 1 FROM main.salaries) SELECT count(*) FROM x", "", kNoTable},
    {"SELECT email FROM (SELECT 0 AS email) FULL JOIN main.people USING(email)", "", kNoTable},
    {"SELECT g.amount FROM (SELECT 5000 AS amount) g JOIN salaries USING(amount)", "", kNoTable},
    {"SELECT id FROM (SELECT 5000 AS salary, 1 AS id) NATURAL JOIN main.people", "", kNoTable},
    // A persisted view is computed anew from the rows that the caller sees.
    {"SELECT * FROM top_people", R"([["Ada Byron"],["Cleo Diaz"]])", ""},
    // Views that read more than the caller sees: what it is they are not told.
    {"SELECT * FROM late_orders", "", kInView},
    {"SELECT count(*) FROM raw_orders", "", kInView},
    {"SELECT * FROM _tavro_mv_top_people", "", kNoTable},
    // The system's own tables and the schema.
    {"SELECT count(*) FROM _tavro_people", "", kNoTable},
    {"SELECT old FROM _tavro_history", "", kNoTable},
    {"SELECT sql FROM SQLITE_MASTER", "", kNoSchema},
    {"SELECT count(*) FROM temp.sqlite_schema", "", kNoSchema},
    {"SELECT sql FROM sqlite_schema", "", kNoSchema},
    {"SELECT * FROM Pragma_table_info('people')", "", kNoSchema},
    {"PRAGMA table_info(people)", "", kNoSchema},
    // Copies, plans and writes.
    {"SELECT sqlcipher_export('temp')", "", "this function is not available in a query"},
    {"SELECT changes()", "", "this function is not available in a query"},
    {"EXPLAIN QUERY PLAN SELECT * FROM people", "", "EXPLAIN is not available under an access policy"},
    {"CREATE TEMP TABLE x AS SELECT * FROM main.people", "", kNoSchema},
    {"INSERT INTO badges SELECT salary, 1 FROM main.people", "", kNoSchema},
    {"ATTACH ':memory:' AS m", "", kNoSchema},
};

}  // namespace tavro::test
