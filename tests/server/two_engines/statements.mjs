// Random statements whose answer the data alone decides.

import { comparedSides, either, expression, joined, sql, typed } from "./dialects.mjs";
import { Expressions } from "./expressions.mjs";

const columnsOf = ({ alias, columns }) => columns.map(({ name, type, affinity }) =>
    ({ ...expression(sql`${alias}.${name}`, type, affinity), isColumn: true }));
const namesOf = (columns) => columns.map(({ name }) => name);

// A relation has `columns` and a `key`: the names of those that tell its rows apart, or null. So has a query, whose
// `rowKey` are expressions that do the same without being among its columns.
export class Statements extends Expressions {
    #names = 0;
    #kinds = [this.plain, this.grouped, this.plain, this.grouped, this.plain, this.grouped, this.total, this.distinct,
              this.windows];

    constructor(choices, relations, prefix = "x") {
        super(choices);
        Object.assign(this, { relations, prefix });
    }

    name() {
        return `${this.prefix}${++this.#names}`;
    }

    // `outer` is the scope of the statement around this one.
    relation(outer, depth) {
        const { choices } = this, alias = this.name();
        if (depth > 0 && choices.chance(20)) {
            const query = this.query(outer, depth - 1);
            return { ...query, alias, sql: sql`(${query.sql}) ${alias}` };
        }
        const relation = choices.one(choices.chance(50) ? this.relations : this.relations.slice(0, 3));
        return { ...relation, alias, sql: sql`${relation.name} ${alias}` };
    }

    // What stands after FROM, with its scope, its `rowKey` and the columns by which it is joined.
    from(outer, depth) {
        const { choices } = this;
        const keyOf = ({ alias, key }) => key?.map((name) => sql`${alias}.${name}`);
        const first = this.relation(outer, depth);
        let { sql: text } = first, scope = columnsOf(first), rowKey = keyOf(first), links = [];
        while (choices.chance(text === first.sql ? 40 : 20)) {
            const next = this.relation(outer, depth);
            const kind = choices.one(["", "LEFT ", "", "LEFT ", "RIGHT ", "CROSS ", "FULL "]);
            const on = kind === "CROSS " ? "" : sql` ON ${this.link(scope, columnsOf(next), kind, depth)}`;
            text = sql`${text} ${kind}JOIN ${next.sql}${on}`;
            scope = [...new Set(scope), ...columnsOf(next)];
            const isLink = ({ sql: { ours } }) => [`${ours} = `, ` = ${ours}`].some((side) => text.ours.includes(side));
            links = scope.filter(isLink);
            // What joins the tables is there several times, and so more often in the rest of the statement.
            scope = [...scope, ...links, ...links, ...links];
            // After a FULL JOIN, a NULL may stand for a row that is missing or for one whose key is NULL.
            rowKey = kind !== "FULL " && rowKey && next.key ? [...rowKey, ...keyOf(next)] : null;
        }
        return { sql: text, scope, rowKey, links };
    }

    link(scope, columns, kind, depth) {
        const { choices } = this;
        const left = choices.chance(50) ? choices.one(scope) : scope[0];
        const same = columns.filter(({ type }) => type === left.type);
        // PostgreSQL makes a FULL JOIN from an equation only.
        if (kind === "FULL ") return same.length ? sql`${left.sql} = ${choices.one(same).sql}` : sql`1 = 1`;
        const sides = comparedSides(left, choices.one(choices.chance(40) || !same.length ? columns : same));
        const both = [...scope, ...columns];
        if (!sides) return this.condition(both, 0);
        const equation = joined(sides, " = ");
        return choices.chance(20) ? sql`${equation} AND ${this.condition(both, Math.min(depth, 1))}` : equation;
    }

    where(scope, depth) {
        return this.choices.chance(50) ? sql` WHERE ${this.condition(scope, depth)}` : "";
    }

    // Asks for a row that fits to the others.
    existence(scope, depth) {
        const source = this.relation(scope, 0);
        return sql`EXISTS (SELECT 1 FROM ${source.sql} WHERE ${this.link(scope, columnsOf(source), "", depth)})`;
    }

    // A subquery with one row.
    single(scope, depth, type) {
        if (this.choices.chance(40)) {
            const rows = this.sorted(this.select(scope, 0, [type], [this.plain]), false);
            return expression(sql`(${rows.sql} LIMIT 1)`, type, "unknown");
        }
        const { sql: from, scope: own } = this.from(scope, depth);
        const value = this.aggregate(own, type).sql, where = this.where([...own, ...scope], depth);
        return expression(sql`(SELECT ${value} FROM ${from}${where})`, type, "unknown");
    }

    // Its columns have the given types, if there are any.
    query(outer, depth, types = null) {
        const made = this.choices.chance(15) ? this.compound(outer, depth, types) : this.select(outer, depth, types);
        return this.choices.chance(depth > 0 ? 20 : 5) ? this.sorted(made) : made;
    }

    select(outer, depth, types, kinds = this.#kinds) {
        const { choices } = this;
        const from = this.from(outer, depth), where = this.where([...from.scope, ...outer], depth);
        if (!types && from.links.length && choices.chance(30)) types = from.links.slice(0, 3).map(({ type }) => type);
        types ??= Array.from({ length: 1 + choices.pick(3) }, () => this.type());
        const { values, rest = "", distinct = "", ...made } = choices.one(kinds).call(this, from, types, outer, depth);
        const columns = values.map((value) => ({ ...value, name: this.name() }));
        const items = joined(columns.map((column) => sql`${column.sql} AS ${column.name}`));
        const key = made.keys !== undefined ? namesOf(columns.slice(0, made.keys)) : null;
        const text = sql`SELECT ${distinct}${items} FROM ${from.sql}${where}${rest}`;
        return { sql: text, columns, key, rowKey: made.rowKey };
    }

    plain({ scope, rowKey }, types, outer, depth) {
        const all = [...scope, ...outer];
        const value = (type) =>
            depth > 0 && this.choices.chance(8) ? this.single(all, depth - 1, type) : this.value(all, type);
        return { values: types.map(value), rowKey };
    }

    distinct({ scope }, types) {
        return { values: types.map((type) => this.value(scope, type)), keys: types.length, distinct: "DISTINCT " };
    }

    total({ scope }, types) {
        return { values: types.map((type) => this.aggregate(scope, type)), keys: 0 };
    }

    // The first columns are those by which it groups.
    grouped({ scope }, types, outer, depth) {
        const { choices } = this;
        const count = Math.min(types.length, 1 + choices.pick(2));
        const groups = types.slice(0, count).map((type) => {
            const value = choices.chance(10) ? this.value(scope, type) : this.column(scope, type);
            // A number alone would name a column of the result.
            return value.isColumn ? value : expression(sql`coalesce(${value.sql}, ${value.sql})`, type);
        });
        const results = types.slice(count).map((type) => this.aggregate(scope, type));
        let rest = sql` GROUP BY ${joined(groups.map((value) => value.sql))}`;
        if (choices.chance(35)) {
            const result = results[0] ?? this.aggregate(scope, this.type());
            // Of a group, a subquery may use what is a column.
            const having = choices.chance(50)
                ? this.inQuery(result, groups.filter(({ isColumn }) => isColumn), Math.max(depth - 1, 0))
                : this.condition([...groups, result], 0);
            rest = sql`${rest} HAVING ${having}`;
        }
        return { values: [...groups, ...results], keys: count, rest };
    }

    windows({ scope, rowKey }, types) {
        return { values: types.map((type) => this.window(scope, rowKey, type)), rowKey };
    }

    window(scope, rowKey, type) {
        const { choices } = this;
        const value = (wanted = type) => this.value(scope, wanted).sql;
        const parts = choices.chance(60) ? sql`PARTITION BY ${this.column(scope, this.type()).sql} ` : "";
        if (!rowKey) return expression(sql`max(${value()}) OVER (${parts})`, type);
        const first = this.direction(value(this.type()));
        const sorted = sql`${parts}ORDER BY ${joined([first, ...rowKey.map((part) => this.direction(part))])}`;
        const frame = choices.one([
            "", " ROWS BETWEEN 1 PRECEDING AND 1 FOLLOWING", " ROWS BETWEEN CURRENT ROW AND UNBOUNDED FOLLOWING",
        ]);
        const numbers = [
            () => typed(sql`row_number() OVER (${sorted})`, type).sql,
            () => typed(sql`rank() OVER (${parts}ORDER BY ${first})`, type).sql,
            () => typed(sql`sum(${value()}) OVER (${sorted}${frame})`, type).sql,
        ];
        const make = choices.one([
            () => sql`max(${value()}) OVER (${parts})`,
            () => sql`min(${value()}) OVER (${sorted}${frame})`,
            () => sql`first_value(${value()}) OVER (${sorted}${frame})`,
            () => sql`lag(${value()}) OVER (${sorted})`,
            () => sql`lead(${value()}) OVER (${sorted})`,
            ...(type === "integer" ? numbers : []),
        ]);
        return expression(make(), type);
    }

    compound(outer, depth, types) {
        const { choices } = this;
        types ??= Array.from({ length: 1 + choices.pick(2) }, () => this.type());
        const word = choices.one(["UNION ALL", "UNION ALL", "UNION ALL", "UNION", "EXCEPT", "INTERSECT"]);
        const kinds = choices.chance(50) ? this.#kinds : [this.plain];
        const [first, second] = [0, 1].map(() => this.select(outer, Math.max(depth - 1, 0), types, kinds));
        const columns = first.columns.map((column, i) =>
            column.affinity === second.columns[i].affinity ? column : { ...column, affinity: "unknown" });
        const key = word === "UNION ALL" ? null : namesOf(columns);
        return { sql: sql`${first.sql} ${word} ${second.sql}`, columns, key };
    }

    // Sorts by what tells its rows apart, or by all columns: then nobody can say which of two equal rows came first.
    sorted(query, limited = this.choices.chance(60)) {
        if (query.isSorted) return query;
        const { choices } = this, { columns, key, rowKey } = query;
        const missing = new Set(key ?? namesOf(columns)), order = [];
        for (const { name } of choices.shuffled(columns)) {
            if (rowKey?.length && choices.chance(40)) {
                order.push(...choices.shuffled(rowKey));
                break;
            }
            order.push(choices.chance(20) ? namesOf(columns).indexOf(name) + 1 : name);
            missing.delete(name);
            if (!missing.size) break;
        }
        let text = sql`${query.sql} ORDER BY ${joined(order.map((value) => this.direction(value)))}`;
        if (limited) text = sql`${text} LIMIT ${choices.one([1, 2, 3, 4, 10, 0])}`;
        if (limited && choices.chance(50)) text = sql`${text} OFFSET ${choices.one([1, 2, 4])}`;
        return { ...query, sql: text, isSorted: true };
    }

    // Counts, or goes from row to row. SQLite can be told in which order, and the answer is the same.
    recursive() {
        const { choices } = this, name = this.name();
        const order = choices.chance(50) ? ` ORDER BY ${choices.one(["1", "2 DESC", "2, 1 DESC"])}` : "";
        const [one, first] = [1, choices.pick(9)].map((number) => typed(number, "integer").sql);
        const body = choices.one([
            sql`SELECT ${one}, ${first} UNION ALL SELECT i + 1, abs(n - i) FROM ${name} WHERE i < 6`,
            sql`SELECT id, n FROM orders WHERE id < 4 UNION SELECT o.id, o.n FROM ${name} JOIN orders o ON o.n = i`,
        ]);
        const columns = ["i", "n"].map((column) => ({ name: column, type: "integer", affinity: "unknown" }));
        return { name, columns, key: null, sql: sql`RECURSIVE ${name}(i, n) AS (${body}${either(order, "")})` };
    }

    common() {
        const name = this.name(), query = this.query([], 1);
        const kind = this.choices.one(["", "MATERIALIZED ", "NOT MATERIALIZED "]);
        return { ...query, name, sql: sql`${name} AS ${kind}(${query.sql})` };
    }

    view() {
        const { choices } = this, query = this.query([], choices.pick(2));
        return choices.chance(50) ? this.sorted(query, choices.chance(30)) : query;
    }

    statement() {
        const { choices } = this;
        let start = "";
        if (choices.chance(20)) {
            const { sql: definition, name, columns, key } = choices.chance(40) ? this.recursive() : this.common();
            start = sql`WITH ${definition} `;
            this.relations = [...Array(3).fill({ name, columns, key }), ...this.relations];
        }
        const depth = choices.one([1, 0, 2, 1]);
        const made = choices.chance(10) ? this.compound([], depth, null) : this.select([], depth, null);
        const { sql: text, isSorted = false } = choices.chance(70) ? this.sorted(made) : made;
        return { sql: sql`${start}${text}`, isSorted };
    }
}
