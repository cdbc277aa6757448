// Random expressions and conditions over the columns of a statement, which are its `scope`.

import { comparedSides, conversions, either, expression, joined, sql, typed } from "./dialects.mjs";

const LITERALS = {
    integer: [1, 0, 2, 3, 7, 12],
    real: ["0.5", "2.0", "7.0"],
    text: ["'7'", "'007'", "'Ann'", "'x'", "''"],
};

// The statements add what needs a subquery: `query`, `existence` and `single`.
export class Expressions {
    constructor(choices) {
        this.choices = choices;
    }

    type() {
        return this.choices.one(["integer", "text", "integer", "text", "real"]);
    }

    literal(type) {
        return typed(this.choices.one(LITERALS[type]), type);
    }

    column(scope, type) {
        const columns = scope.filter((item) => item.type === type);
        return columns.length ? this.choices.one(columns) : this.literal(type);
    }

    // Mostly a column.
    value(scope, type) {
        const { choices } = this;
        if (!choices.chance(25)) return this.column(scope, type);
        const column = (wanted = type) => this.column(scope, wanted).sql;
        const literal = () => this.literal(type).sql;
        const condition = () => this.condition(scope, 0);
        const make = choices.one([
            () => sql`coalesce(${column()}, ${literal()})`,
            () => sql`nullif(${column()}, ${literal()})`,
            () => sql`CASE WHEN ${condition()} THEN ${column()} ELSE ${column()} END`,
            ...{
                integer: [
                    () => sql`(${column()} + ${literal()})`,
                    () => sql`(${column()} + ${column()})`,
                    () => sql`abs(${column()} - 3)`,
                    () => sql`(+${column()})`,
                    () => typed(sql`length(${column("text")})`, type).sql,
                    () => {
                        const { ours, theirs } = condition();
                        return either(`(${ours})`, `CAST(CAST((${theirs}) AS int) AS bigint)`);
                    },
                ],
                real: [
                    () => sql`(${column()} + ${column()})`,
                    () => sql`(${column()} * ${column("integer")})`,
                    () => sql`(${column()} / 4)`,
                ],
                text: [() => sql`(${column()} || ${literal()})`, () => sql`upper(${column()})`],
            }[type],
            ...{
                integer: [],
                // SQLite rounds to no digits here.
                real: [() => expression(sql`CAST(${column()} AS ${either("decimal(10,2)", "float8")})`, type, "real")],
                text: [() => expression(sql`CAST(${column("integer")} AS text)`, type, "text")],
            }[type],
        ]);
        const made = make();
        return made.sql ? made : expression(made, type);
    }

    // What a value is compared with.
    other(scope, type) {
        return this.choices.chance(40) ? this.literal(type) : this.value(scope, type);
    }

    // A type with which one can be compared: mostly the same.
    comparable(type, percent) {
        if (type === "real" || !this.choices.chance(percent)) return type;
        return type === "text" ? "integer" : "text";
    }

    not() {
        return this.choices.chance(40) ? "NOT " : "";
    }

    comparison(scope, operators) {
        const left = this.value(scope, this.type()), right = this.other(scope, this.comparable(left.type, 30));
        const [one, other] = comparedSides(left, right) ?? [left.sql, left.sql];
        const operator = this.choices.one(operators);
        return sql`${one} ${operator} ${other}`;
    }

    condition(scope, depth) {
        const { choices } = this;
        const inner = () => this.condition(scope, depth - 1);
        const existence = () => this.existence(scope, depth - 1);
        const inQuery = () => this.inQuery(this.value(scope, this.type()), scope, depth - 1);
        const simple = [
            () => this.comparison(scope, ["=", "=", "<", ">=", "<>"]),
            () => this.comparison(scope, ["=", "<", ">", "<=", either("IS", "IS NOT DISTINCT FROM")]),
            () => sql`${this.value(scope, this.type()).sql} IS ${this.not()}NULL`,
            () => this.inList(scope),
            () => this.between(scope),
            () => {
                const like = either("LIKE", "ILIKE");
                return sql`${this.value(scope, "text").sql} ${like} ${choices.one(["'a%'", "'%0%'", "'_'"])}`;
            },
        ];
        const complex = [
            () => sql`(${inner()} AND ${inner()})`,
            () => sql`(${inner()} OR ${inner()})`,
            () => sql`NOT (${inner()})`,
            existence, existence, existence, existence,
            inQuery, inQuery, inQuery,
            () => sql`${this.not()}EXISTS (${this.query(scope, depth - 1).sql})`,
            () => this.rowInQuery(scope, depth - 1),
            () => {
                const type = this.type();
                const one = this.single(scope, depth - 1, type);
                return sql`${this.value(scope, type).sql} ${choices.one(["=", "<", ">="])} ${one.sql}`;
            },
        ];
        return choices.one(depth > 0 ? [...simple, ...complex] : simple)();
    }

    between(scope) {
        const type = this.type();
        const [low, high] = [this.other(scope, type), this.other(scope, type)];
        return sql`${this.value(scope, type).sql} ${this.not()}BETWEEN ${low.sql} AND ${high.sql}`;
    }

    inList(scope) {
        const value = this.value(scope, this.type()), not = this.not();
        const pairs = [0, 1].map(() => {
            const item = this.literal(this.comparable(value.type, 25));
            return comparedSides(value, item) ?? [value.sql, value.sql];
        });
        const items = pairs.map(([, item]) => item.ours), equations = pairs.map((sides) => joined(sides, " = ").theirs);
        return either(`${value.sql.ours} ${not}IN (${items.join(", ")})`, `${not}(${equations.join(" OR ")})`);
    }

    inQuery(value, scope, depth) {
        const not = this.not(), alias = this.name();
        const { sql: rows, columns } = this.query(scope, depth, [this.comparable(value.type, 40)]);
        const converts = conversions(value, columns[0]);
        if (!converts) return sql`${value.sql} IS ${not}NULL`;
        const [left, right] = [converts[0](value.sql.theirs), converts[1](`${alias}.v`)];
        return either(`${value.sql.ours} ${not}IN (${rows.ours})`,
                      `${left} ${not}IN (SELECT ${right} FROM (${rows.theirs}) ${alias}(v))`);
    }

    rowInQuery(scope, depth) {
        const types = [this.type(), this.type()];
        const row = joined(types.map((type) => this.value(scope, type).sql));
        return sql`(${row}) ${this.not()}IN (${this.query(scope, depth, types).sql})`;
    }

    aggregate(scope, type) {
        const value = (wanted = type) => this.value(scope, wanted).sql;
        const distinct = this.choices.chance(20) ? "DISTINCT " : "";
        const filter = this.choices.chance(15) ? sql` FILTER (WHERE ${this.condition(scope, 0)})` : "";
        const own = {
            integer: [
                () => sql`count(*)${filter}`,
                () => sql`count(${distinct}${value(this.type())})${filter}`,
                () => typed(sql`sum(${distinct}${value()})${filter}`, type).sql,
            ],
            real: [
                () => sql`sum(${distinct}${value()})${filter}`,
                () => {
                    const number = value("integer");
                    return sql`avg(${either(number.ours, `CAST(${number.theirs} AS float8)`)})${filter}`;
                },
            ],
            text: [
                () => {
                    const text = value();
                    return sql`string_agg(${text}, ',' ORDER BY ${text})${filter}`;
                },
            ],
        };
        const any = [() => sql`max(${value()})${filter}`, () => sql`min(${value()})${filter}`];
        return expression(this.choices.one([...any, ...own[type]])(), type);
    }

    // Without words for them, NULLs are less than all else in SQLite, and more in PostgreSQL.
    direction(value) {
        const down = this.choices.chance(40) ? " DESC" : "";
        const nulls = this.choices.chance(15) ? this.choices.one([" NULLS FIRST", " NULLS LAST"]) : "";
        return sql`${value}${down}${either(nulls, nulls || (down ? " NULLS LAST" : " NULLS FIRST"))}`;
    }
}
