// Random statements whose answer the data alone decides, each in SQLite's words and in PostgreSQL's. Where SQLite
// compares a number with a text, PostgreSQL is told which of the two becomes the other's type.

// SQL in both dialects: sql`${a} = ${b}` puts the parts together in each of them.
class Sql {
    constructor(ours, theirs) {
        Object.assign(this, { ours, theirs });
    }
}
export const sql = (texts, ...parts) =>
    new Sql(String.raw({ raw: texts }, ...parts.map((part) => part.ours ?? part)),
            String.raw({ raw: texts }, ...parts.map((part) => part.theirs ?? part)));
const joined = (parts, between) => parts.reduce((all, part) => sql`${all}${between}${part}`);
const list = (parts) => joined(parts, ", ");
const either = (ours, theirs) => new Sql(ours, theirs);

// What PostgreSQL needs for the statements. For SQLite, a number is less than every text that is none, as it is less
// than NaN for PostgreSQL.
export const PREPARATION = `
CREATE FUNCTION as_number(value text) RETURNS float8 LANGUAGE sql IMMUTABLE
    RETURN CASE WHEN value ~ '^[0-9]+([.][0-9]+)?$' THEN CAST(value AS float8)
                WHEN value IS NOT NULL THEN CAST('NaN' AS float8) END`;

export const THEIR_TYPES = { integer: "bigint", real: "float8", text: "text" };
const LITERALS = { integer: [1, 0, 2, 3, 7, 12], real: ["0.5", "2.0", "7.0"], text: ["'7'", "'007'", "'Ann'", "'x'", "''"] };

// An expression has a type and an affinity: that of the column that it is, that of a CAST, or none.
const expression = (text, type, affinity = "none") => ({ sql: text, type, affinity });
const typed = (text, type) => expression(either(String(text), `CAST(${text} AS ${THEIR_TYPES[type]})`), type);
// What PostgreSQL would give in another type.
const cast = (text, type) => expression(either(text.ours, `CAST(${text.theirs} AS ${THEIR_TYPES[type]})`), type);

export const columnsOf = (alias, columns) =>
    columns.map(({ name, type, affinity }) => ({ ...expression(sql`${alias}.${name}`, type, affinity), isColumn: true }));

export class Statements {
    names = 0;
    #kinds = [this.plain, this.grouped, this.plain, this.grouped, this.plain, this.grouped, this.total, this.distinct,
              this.windows];

    // A relation has a name, its columns, and the names of those that tell its rows apart, if there are any.
    constructor(choices, relations, prefix = "x") {
        Object.assign(this, { choices, relations, prefix });
    }

    name() {
        return `${this.prefix}${++this.names}`;
    }

    // Expressions ------------------------------------------------------------------------------------------------

    // `scope` is what an expression may use.
    value(scope, type, depth = 1) {
        const { choices } = this;
        const columns = scope.filter((item) => item.type === type);
        const literal = () => typed(choices.one(LITERALS[type]), type);
        const column = (wanted = type) => this.value(scope, wanted, 0).sql;
        if (!columns.length) return literal();
        if (depth === 0 || !choices.chance(25)) return choices.one(columns);
        const common = [
            () => expression(sql`coalesce(${column()}, ${literal().sql})`, type),
            () => expression(sql`nullif(${column()}, ${literal().sql})`, type),
            () => expression(sql`CASE WHEN ${this.condition(scope, 0)} THEN ${column()} ELSE ${column()} END`, type),
        ];
        const own = {
            integer: [
                () => expression(sql`(${column()} + ${choices.one([literal().sql, column()])})`, type),
                () => expression(sql`abs(${column()} - 3)`, type),
                () => cast(sql`length(${column("text")})`, type),
                () => expression(sql`(+${column()})`, type),
                () => {
                    const { ours, theirs } = this.condition(scope, 0);
                    return expression(either(`(${ours})`, `CAST(CAST((${theirs}) AS int) AS bigint)`), type);
                },
            ],
            real: [
                () => expression(sql`(${column()} + ${column()})`, type),
                () => expression(sql`(${column()} * ${column("integer")})`, type),
                () => expression(sql`(${column()} / 4)`, type),
                () => {
                    const { ours, theirs } = column();
                    return expression(either(`CAST(${ours} AS decimal(10,2))`, theirs), type, "real");
                },
            ],
            text: [
                () => expression(sql`(${column()} || ${literal().sql})`, type),
                () => expression(sql`upper(${column()})`, type),
                () => expression(sql`CAST(${column("integer")} AS text)`, type, "text"),
            ],
        };
        return choices.one([...common, ...own[type]])();
    }

    // What a value is compared with: mostly another column.
    other(scope, type) {
        return this.choices.chance(40) ? typed(this.choices.one(LITERALS[type]), type) : this.value(scope, type);
    }

    type() {
        return this.choices.one(["integer", "text", "integer", "text", "real"]);
    }

    // How PostgreSQL has to convert two sides that SQLite compares: `left` and `right` are functions. Gives null where
    // the sides could never be equal, or where nobody knows the affinity of one.
    conversions(left, right) {
        const same = (text) => text, asNumber = (text) => `as_number(${text})`, asText = (text) => `CAST(${text} AS text)`;
        if ((left.type === "text") === (right.type === "text")) return { left: same, right: same };
        const [number, text] = left.type === "text" ? [right, left] : [left, right];
        const both = (numbers, texts) => (number === left ? { left: numbers, right: texts } : { left: texts, right: numbers });
        if (number.affinity === "unknown" || text.affinity === "unknown") return null;
        if (number.affinity !== "none") return both(same, asNumber);
        return text.affinity === "text" && number.type === "integer" ? both(asText, same) : null;
    }

    // Gives both sides as they are compared, or null.
    alike(left, right) {
        const convert = this.conversions(left, right);
        return convert && [either(left.sql.ours, convert.left(left.sql.theirs)), either(right.sql.ours, convert.right(right.sql.theirs))];
    }

    // Two values that can be compared, as a condition made by `is`.
    compared(scope, is, depth = 1) {
        const left = this.value(scope, this.type(), depth);
        const right = this.other(scope, this.comparable(left.type, 30));
        return is(...(this.alike(left, right) ?? [left.sql, left.sql]));
    }

    not() {
        return this.choices.chance(40) ? "NOT " : "";
    }

    condition(scope, depth) {
        const { choices } = this;
        const comparison = (operators) => {
            const operator = choices.one(operators);
            return this.compared(scope, (left, right) => sql`${left} ${operator} ${right}`);
        };
        const inner = () => this.condition(scope, depth - 1);
        const not = () => this.not();
        const simple = [
            () => comparison(["=", "=", "<", ">=", "<>"]),
            () => comparison(["=", "<", ">", "<=", "<>"]),
            () => sql`${this.value(scope, this.type()).sql} IS ${not()}NULL`,
            () => this.inList(scope, not()),
            () => this.compared(scope, (left, right) => either(`${left.ours} IS ${right.ours}`, `${left.theirs} IS NOT DISTINCT FROM ${right.theirs}`)),
            () => {
                const type = this.type();
                const [value, low, high] = [this.value(scope, type), this.other(scope, type), this.other(scope, type)].map((side) => side.sql);
                return sql`${value} ${not()}BETWEEN ${low} AND ${high}`;
            },
            () => {
                const [value, pattern] = [this.value(scope, "text").sql, choices.one(["'a%'", "'%0%'", "'_'"])];
                return either(`${value.ours} LIKE ${pattern}`, `${value.theirs} ILIKE ${pattern}`);
            },
        ];
        const complex = [
            () => sql`(${inner()} AND ${inner()})`,
            () => sql`(${inner()} OR ${inner()})`,
            () => sql`NOT (${inner()})`,
            () => sql`${not()}EXISTS (${this.query(scope, depth - 1).sql})`,
            () => this.existence(scope, depth - 1),
            () => this.existence(scope, depth - 1),
            () => this.existence(scope, depth - 1),
            () => this.existence(scope, depth - 1),
            () => this.inQuery(this.value(scope, this.type()), scope, depth - 1),
            () => this.inQuery(this.value(scope, this.type()), scope, depth - 1),
            () => this.inQuery(this.value(scope, this.type()), scope, depth - 1),
            () => this.rowInQuery(scope, depth, not()),
            () => {
                const one = this.single(scope, depth - 1, this.type());
                return sql`${this.value(scope, one.type).sql} ${choices.one(["=", "<", ">="])} ${one.sql}`;
            },
        ];
        return choices.one(depth > 0 ? [...simple, ...complex] : simple)();
    }

    inList(scope, not) {
        const value = this.value(scope, this.type());
        const equations = [0, 1].map(() => {
            const type = this.comparable(value.type, 25);
            return this.alike(value, typed(this.choices.one(LITERALS[type]), type)) ?? [value.sql, value.sql];
        });
        return either(`${value.sql.ours} ${not}IN (${equations.map(([, item]) => item.ours).join(", ")})`,
                      `${not}(${equations.map(([left, right]) => `${left.theirs} = ${right.theirs}`).join(" OR ")})`);
    }

    // The type of a value with which one of this type can be compared.
    comparable(type, percent) {
        if (type === "real" || !this.choices.chance(percent)) return type;
        return type === "text" ? "integer" : "text";
    }

    inQuery(value, scope, depth) {
        const not = this.not();
        const { sql: rows, columns } = this.query(scope, depth, [this.comparable(value.type, 40)]);
        const convert = this.conversions(value, columns[0]);
        if (!convert) return sql`${value.sql} IS ${not}NULL`;
        const alias = this.name();
        return either(`${value.sql.ours} ${not}IN (${rows.ours})`,
                      `${convert.left(value.sql.theirs)} ${not}IN (SELECT ${convert.right(`${alias}.v`)} FROM (${rows.theirs}) ${alias}(v))`);
    }

    rowInQuery(scope, depth, not) {
        const types = [this.type(), this.type()];
        const row = list(types.map((type) => this.value(scope, type).sql));
        return sql`(${row}) ${not}IN (${this.query(scope, depth - 1, types).sql})`;
    }

    // Asks for a row that fits to the others.
    existence(scope, depth) {
        const source = this.relation(scope, 0);
        const columns = columnsOf(source.alias, source.columns);
        return sql`EXISTS (SELECT 1 FROM ${source.sql} WHERE ${this.link(scope, columns, "JOIN", depth)})`;
    }

    // A subquery with one row.
    single(scope, depth, type) {
        const source = this.from(scope, depth);
        const where = this.where([...source.scope, ...scope], depth);
        return expression(sql`(SELECT ${this.aggregate(source.scope, type).sql} FROM ${source.sql}${where})`, type, "unknown");
    }

    aggregate(scope, type) {
        const value = (wanted = type) => this.value(scope, wanted).sql;
        const distinct = this.choices.chance(20) ? "DISTINCT " : "";
        const any = [() => expression(sql`max(${value()})`, type), () => expression(sql`min(${value()})`, type)];
        const own = {
            integer: [
                () => expression(sql`count(*)`, type),
                () => expression(sql`count(${distinct}${value(this.type())})`, type),
                () => cast(sql`sum(${distinct}${value()})`, type),
            ],
            real: [
                () => expression(sql`sum(${distinct}${value()})`, type),
                () => {
                    const number = value("integer");
                    return expression(either(`avg(${number.ours})`, `avg(CAST(${number.theirs} AS float8))`), type);
                },
            ],
            text: [
                () => {
                    const text = value();
                    return expression(sql`string_agg(${text}, ',' ORDER BY ${text})`, type);
                },
            ],
        };
        const made = this.choices.one([...any, ...own[type]])();
        if (!this.choices.chance(15)) return made;
        const filter = sql` FILTER (WHERE ${this.condition(scope, 0)})`;
        // A CAST stands around the aggregate.
        const theirs = made.sql.theirs.startsWith("CAST(") ? made.sql.theirs.replace(/ AS \w+\)$/, (end) => filter.theirs + end) : made.sql.theirs + filter.theirs;
        return { ...made, sql: either(made.sql.ours + filter.ours, theirs) };
    }

    // Sources ----------------------------------------------------------------------------------------------------

    relation(outer, depth) {
        const alias = this.name();
        if (depth > 0 && this.choices.chance(20)) {
            const query = this.query(outer, depth - 1);
            return { ...query, alias, sql: sql`(${query.sql}) ${alias}` };
        }
        const relation = this.choices.one(this.choices.chance(50) ? this.relations : this.relations.slice(0, 3));
        return { ...relation, alias, sql: sql`${relation.name} ${alias}` };
    }

    // Gives the SQL after FROM, what can be used of it, and the expressions that tell its rows apart, or null.
    from(outer, depth) {
        const { choices } = this;
        const keyOf = ({ alias, key }) => key?.map((name) => sql`${alias}.${name}`);
        const first = this.relation(outer, depth);
        let scope = columnsOf(first.alias, first.columns), text = first.sql, key = keyOf(first), links = [];
        while (choices.chance(text === first.sql ? 40 : 20)) {
            const next = this.relation(outer, depth);
            const columns = columnsOf(next.alias, next.columns);
            const kind = choices.one(["JOIN", "LEFT JOIN", "JOIN", "LEFT JOIN", "RIGHT JOIN", "CROSS JOIN", "FULL JOIN"]);
            text = sql`${text} ${kind} ${next.sql}`;
            if (kind !== "CROSS JOIN") text = sql`${text} ON ${this.link(scope, columns, kind, depth)}`;
            // What joins them is there several times, and so more often in the rest of the statement.
            const isLink = ({ sql: { ours } }) => text.ours.includes(`${ours} = `) || text.ours.includes(` = ${ours}`);
            scope = [...scope, ...columns];
            links = [...new Set(scope)].filter(isLink);
            scope = [...scope, ...links, ...links, ...links];
            key = key && next.key && [...key, ...keyOf(next)];
        }
        return { sql: text, scope, key, links };
    }

    link(scope, columns, kind, depth) {
        const { choices } = this;
        const left = choices.chance(50) ? choices.one(scope) : scope[0];
        const same = columns.filter(({ type }) => type === left.type);
        // PostgreSQL makes a FULL JOIN from equations only.
        if (kind === "FULL JOIN") return same.length ? sql`${left.sql} = ${choices.one(same).sql}` : sql`1 = 1`;
        const right = choices.one(choices.chance(40) || !same.length ? columns : same);
        const sides = this.alike(left, right);
        if (!sides) return this.condition([...scope, ...columns], 0);
        const equal = joined(sides, " = ");
        return choices.chance(20) ? sql`${equal} AND ${this.condition([...scope, ...columns], Math.min(depth, 1))}` : equal;
    }

    where(scope, depth) {
        return this.choices.chance(50) ? sql` WHERE ${this.condition(scope, depth)}` : sql``;
    }

    // Queries ----------------------------------------------------------------------------------------------------

    // A SELECT with what its columns are: as many as there are types, if any are given. `outer` is the scope around it.
    query(outer, depth, types = null) {
        const made = this.choices.chance(15) ? this.compound(outer, depth, types) : this.select(outer, depth, types);
        return this.choices.chance(depth > 0 ? 20 : 5) ? this.sorted(made) : made;
    }

    named(values) {
        return values.map((value) => ({ ...value, name: this.name() }));
    }

    select(outer, depth, types, kinds = this.#kinds) {
        const { choices } = this;
        const from = this.from(outer, depth);
        const where = this.where([...from.scope, ...outer], depth);
        const linked = types === null && choices.chance(30) ? from.links.slice(0, 3).map(({ type }) => type) : [];
        const wanted = types ?? (linked.length ? linked : Array.from({ length: 1 + choices.pick(3) }, () => this.type()));
        const make = choices.one(kinds);
        return make.call(this, { from, where, wanted, outer, depth });
    }

    selected(columns, rest, more) {
        const items = list(columns.map((column) => sql`${column.sql} AS ${column.name}`));
        return { sql: sql`SELECT ${more.distinct ?? ""}${items}${rest}`, columns, ...more };
    }

    keyAmong(columns, key) {
        const names = key?.map((part) => columns.find((column) => column.sql.ours === part.ours)?.name);
        return names?.every(Boolean) ? names : null;
    }

    plain({ from, where, wanted, outer, depth }) {
        const scope = [...from.scope, ...outer];
        const columns = this.named(wanted.map((type) =>
            depth > 0 && this.choices.chance(8) ? this.single(scope, depth - 1, type) : this.value(scope, type)));
        const key = this.keyAmong(columns, from.key);
        return this.selected(columns, sql` FROM ${from.sql}${where}`, { key, rowKey: from.key });
    }

    distinct({ from, where, wanted }) {
        const columns = this.named(wanted.map((type) => this.value(from.scope, type)));
        return this.selected(columns, sql` FROM ${from.sql}${where}`, { key: columns.map(({ name }) => name), distinct: "DISTINCT " });
    }

    total({ from, where, wanted }) {
        const columns = this.named(wanted.map((type) => this.aggregate(from.scope, type)));
        return this.selected(columns, sql` FROM ${from.sql}${where}`, { key: [] });
    }

    // The first columns are those by which it groups.
    grouped({ from, where, wanted, depth }) {
        const { choices } = this;
        const count = Math.min(wanted.length, 1 + choices.pick(2));
        const isLiteral = ({ sql: text }) => /^[\d']/.test(text.ours);
        const keys = wanted.slice(0, count).map((type) => {
            const value = this.value(from.scope, type, choices.chance(25) ? 1 : 0);
            return isLiteral(value) ? expression(sql`coalesce(${value.sql}, ${value.sql})`, type) : value;
        });
        const results = wanted.slice(count).map((type) => this.aggregate(from.scope, type));
        const columns = this.named([...keys, ...results]);
        // A subquery may use what is a column, and nothing else of a group.
        const shown = keys.filter(({ isColumn }) => isColumn);
        let rest = sql` FROM ${from.sql}${where} GROUP BY ${list(keys.map((value) => value.sql))}`;
        if (choices.chance(35)) {
            const aggregate = () => this.aggregate(from.scope, this.type());
            const having = choices.chance(50) ? this.inQuery(results[0] ?? aggregate(), shown, Math.max(depth - 1, 0)) : this.condition([...keys, ...results, aggregate()], 0);
            rest = sql`${rest} HAVING ${having}`;
        }
        return this.selected(columns, rest, { key: columns.slice(0, count).map(({ name }) => name) });
    }

    windows({ from, where, wanted }) {
        const { choices } = this;
        const value = (type) => this.value(from.scope, type).sql;
        const columns = this.named(wanted.map((type) => {
            const parts = choices.chance(60) ? sql`PARTITION BY ${this.value(from.scope, this.type(), 0).sql} ` : sql``;
            const order = [this.direction(value(this.type())), ...(from.key ?? []).map((part) => this.direction(part))];
            const sorted = sql`${parts}ORDER BY ${list(order)}`;
            const frame = choices.one(["", " ROWS BETWEEN 1 PRECEDING AND 1 FOLLOWING", " ROWS BETWEEN CURRENT ROW AND UNBOUNDED FOLLOWING"]);
            const any = () => expression(sql`max(${value(type)}) OVER (${parts})`, type);
            const exact = [
                any,
                () => expression(sql`first_value(${value(type)}) OVER (${sorted}${frame})`, type),
                () => expression(sql`lag(${value(type)}) OVER (${sorted})`, type),
                () => expression(sql`lead(${value(type)}) OVER (${sorted})`, type),
                () => expression(sql`min(${value(type)}) OVER (${sorted}${frame})`, type),
            ];
            const numbers = [
                () => cast(sql`row_number() OVER (${sorted})`, type),
                () => cast(sql`rank() OVER (${parts}ORDER BY ${order[0]})`, type),
                () => cast(sql`sum(${value("integer")}) OVER (${sorted}${frame})`, type),
            ];
            if (!from.key) return any();
            return choices.one(type === "integer" ? [...exact, ...numbers] : exact)();
        }));
        return this.selected(columns, sql` FROM ${from.sql}${where}`, { key: this.keyAmong(columns, from.key), rowKey: from.key });
    }

    compound(outer, depth, types) {
        const wanted = types ?? Array.from({ length: 1 + this.choices.pick(2) }, () => this.type());
        const word = this.choices.one(["UNION ALL", "UNION ALL", "UNION ALL", "UNION", "EXCEPT", "INTERSECT"]);
        const kinds = this.choices.chance(50) ? this.#kinds : [this.plain];
        const [first, second] = [0, 1].map(() => this.select(outer, Math.max(depth - 1, 0), wanted, kinds));
        const columns = first.columns.map((column, at) => ({
            ...column,
            affinity: column.affinity === second.columns[at].affinity ? column.affinity : "unknown",
        }));
        const key = word === "UNION ALL" ? null : columns.map(({ name }) => name);
        return { sql: sql`${first.sql} ${word} ${second.sql}`, columns, key, isCompound: true };
    }

    // Without words for them, NULLs are less than all else in SQLite, and more in PostgreSQL.
    direction(value) {
        const down = this.choices.chance(40);
        const first = this.choices.chance(15) ? !this.choices.chance(50) : null;
        const theirs = `${value.theirs}${down ? " DESC" : ""} NULLS ${first ?? !down ? "FIRST" : "LAST"}`;
        return either(`${value.ours}${down ? " DESC" : ""}${first === null ? "" : first ? " NULLS FIRST" : " NULLS LAST"}`, theirs);
    }

    // By as many columns as tell its rows apart, or by all: then it does not matter which of two equal ones is first.
    sorted(query, limited = this.choices.chance(60)) {
        const { choices } = this;
        const { columns, key, rowKey } = query;
        if (query.isSorted) return query;
        const missing = new Set(key ?? columns.map(({ name }) => name));
        const order = [];
        for (const column of choices.shuffled(columns)) {
            if (rowKey?.length && choices.chance(40)) {
                order.push(...choices.shuffled(rowKey).map((part) => this.direction(part)));
                break;
            }
            const byNumber = choices.chance(20) ? sql`${columns.indexOf(column) + 1}` : sql`${column.name}`;
            order.push(this.direction(byNumber));
            missing.delete(column.name);
            if (!missing.size) break;
        }
        let text = sql`${query.sql} ORDER BY ${list(order)}`;
        if (limited) {
            text = sql`${text} LIMIT ${choices.one([1, 2, 3, 4, 10, 0])}`;
            if (choices.chance(50)) text = sql`${text} OFFSET ${choices.one([1, 2, 4])}`;
        }
        return { ...query, sql: text, isSorted: true };
    }

    // Statements -------------------------------------------------------------------------------------------------

    // Counts, or follows the rows of a relation. SQLite can be told in which order, and the answer is the same.
    recursive() {
        const { choices } = this;
        const name = this.name();
        const columns = ["i", "n"].map((column) => ({ name: column, type: "integer", affinity: "unknown" }));
        const order = choices.chance(50) ? ` ORDER BY ${choices.one(["1", "2 DESC", "2, 1 DESC"])}` : "";
        const relation = choices.one(this.relations.filter((item) => item.key?.[0] === "id" && item.columns.some((c) => c.name === "n")));
        const start = sql`SELECT ${either("1", "CAST(1 AS bigint)")} AS i, ${either(String(choices.pick(9)), `CAST(${choices.made.at(-1)} AS bigint)`)} AS n`;
        const body = choices.one([
            () => sql`${start} UNION ALL SELECT i + 1, abs(n - i) FROM ${name} WHERE i < ${choices.one([3, 5, 9])}`,
            () => sql`SELECT id AS i, n FROM ${relation.name} WHERE id < 4 UNION SELECT t.id, t.n FROM ${name} r JOIN ${relation.name} t ON t.n = r.i`,
        ])();
        return { definition: sql`RECURSIVE ${name}(i, n) AS (${either(body.ours + order, body.theirs)})`, relation: { name, columns, key: null } };
    }

    common() {
        const name = this.name();
        const query = this.query([], 1);
        const kind = this.choices.one(["", "MATERIALIZED ", "NOT MATERIALIZED "]);
        return { definition: sql`${name} AS ${kind}(${query.sql})`, relation: { name, columns: query.columns, key: query.key } };
    }

    view() {
        const { choices } = this;
        const query = this.query([], choices.pick(2));
        return choices.chance(50) ? this.sorted(query, choices.chance(30)) : query;
    }

    statement() {
        const { choices } = this;
        let start = sql``;
        if (choices.chance(20)) {
            const { definition, relation } = choices.chance(40) ? this.recursive() : this.common();
            start = sql`WITH ${definition} `;
            this.relations = [relation, relation, relation, ...this.relations];
        }
        const depth = choices.one([1, 0, 2, 1]);
        const made = choices.chance(10) ? this.compound([], depth) : this.select([], depth);
        const query = choices.chance(70) ? this.sorted(made) : made;
        return { sql: sql`${start}${query.sql}`, isSorted: Boolean(query.isSorted) };
    }
}
