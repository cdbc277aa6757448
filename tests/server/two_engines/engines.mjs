// The real tavro-core and PostgreSQL with the same tables and views.

import assert from "node:assert/strict";

import { PGlite } from "@electric-sql/pglite";

import { approve } from "../../pages/console/workspace.mjs";
import { startServer } from "../../support/js/server.mjs";
import { Choices, simplest } from "./choices.mjs";
import { AS_NUMBER, THEIR_TYPES } from "./dialects.mjs";
import { Statements } from "./statements.mjs";

const COLUMNS = Object.entries({ id: "integer", n: "integer", r: "real", c: "text", w: "text" })
    .map(([name, type]) => ({ name, type, affinity: type }));
const VALUES = {
    n: ["NULL", 1, 2, 7, 12, 1, 2, 3],
    r: ["NULL", 0.5, 1, 2.5, 7, 12],
    c: ["NULL", "'7'", "'007'", "'1'", "'01'", "'2'", "'02'", "'12'", "'x'", "'2.0'"],
    w: ["NULL", "'Ann'", "'Bob'", "'ann'", "'Éva'", "'7'"],
};
// Each has another key, and with it another index.
const TABLES = [
    { name: "orders", key: ["id"], rows: 10 },
    { name: "refunds", key: ["c"], rows: 8 },
    { name: "towns", key: ["n", "w"], rows: 8 },
    { name: "unused", key: ["id"], rows: 0 },
];
const VIEWS = 4;
// Of a longer answer, `sql_query` gives a part.
const MOST_ROWS = 5000;

const OWNER = "owner@example.com", BOUND = "bound@example.com";

// Each row as a text, and in the order that the statement asks for, if it does.
function shown(answer, isSorted) {
    if (!Array.isArray(answer)) return answer;
    // An answer tells no zeros apart, and has the beginning of a long text.
    const cell = (value) => (typeof value === "string" ? value.slice(0, 2000) : value === 0 ? 0 : value);
    const rows = answer.map((row) => JSON.stringify(row.map(cell)));
    return (isSorted ? rows : rows.sort()).join("\n");
}

export class Engines {
    relations = [];
    rows = [];
    views = [];

    static async start(context) {
        const [server, postgres] = await Promise.all([startServer(), PGlite.create()]);
        context.after(() => Promise.all([server.stop(), postgres.close()]));
        const engines = Object.assign(new Engines(), { server, postgres });
        await engines.#createTables();
        await engines.#bindByPolicy();
        return engines;
    }

    async #createTables() {
        await this.postgres.exec(AS_NUMBER);
        const theirs = COLUMNS.map(({ name, type }) => `${name} ${THEIR_TYPES[type]}`);
        for (const { name, key } of TABLES) {
            await this.server.tool("table_define", { name, columns: COLUMNS, primary_key: key });
            await this.postgres.exec(`CREATE TABLE ${name}(${theirs})`);
        }
    }

    // The policy hides nothing.
    async #bindByPolicy() {
        const { server } = this;
        await server.admin("PUT", "/teams/Sales", { members: [BOUND] });
        const columns = Object.fromEntries(COLUMNS.map(({ name }) => [name, "allow"]));
        const tables = Object.fromEntries(TABLES.map(({ name }) => [name, { columns }]));
        tables.refunds = { columns, rows: "id > 0" };
        const proposal = await server.tool("policy_propose", {
            name: "sales",
            kind: "team",
            principal: "Sales",
            text: "Sales sees every table as it is.",
            spec: { tables },
        });
        assert.ok(proposal.valid, JSON.stringify(proposal));
        const report = await server.tool("policy_test", { name: "sales" });
        assert.ok(report.passed, JSON.stringify(report));
        await approve(server, (await server.tool("policy_request_activation", { name: "sales" })).approval_link);
    }

    async #change(sql) {
        await Promise.all([this.server.tool("sql_execute", { sql }), this.postgres.exec(sql)]);
    }

    // Gives the tables other rows, and makes other views.
    async fill(choices) {
        for (const { name } of this.views) await this.postgres.exec(`DROP VIEW IF EXISTS ${name} CASCADE`);
        Object.assign(this, { rows: [], views: [], relations: [] });
        for (const { name, key, rows } of TABLES) {
            await this.#change(`DELETE FROM ${name}`);
            await this.#insert(name, this.#makeRows(choices, key, rows));
            this.relations.push({ name, columns: COLUMNS, key: ["id"] });
        }
        for (let number = 1; number <= VIEWS; ++number) await this.#createViews(choices, number);
    }

    #makeRows(choices, key, count) {
        const rows = new Map();
        for (let id = 1; id <= count; ++id) {
            const row = { id: choices.chance(20) ? id + 20 : id };
            for (const [name, values] of Object.entries(VALUES))
                row[name] = choices.one(key.includes(name) ? values.slice(1) : values);
            rows.set(key.map((name) => row[name]).join(), Object.values(row).join(", "));
        }
        return [...rows.values()];
    }

    async #insert(table, rows) {
        if (!rows.length) return;
        await this.#change(`INSERT INTO ${table}(id, n, r, c, w) VALUES (${rows.join("), (")})`);
        this.rows.push(...rows.map((row) => ({ table, row })));
    }

    async #refreshViews() {
        for (const { name, materialize } of this.views)
            if (materialize) await this.server.tool("view_refresh", { name });
    }

    // One SELECT as a plain and as a persisted view.
    async #createViews(choices, number) {
        for (;;) {
            const maker = new Statements(choices, this.relations, `v${number}_`);
            const { sql, columns, key } = maker.view();
            const [rows] = await this.#theirs([sql.theirs]);
            if (!Array.isArray(rows)) throw new Error(`${rows}\n${sql.theirs}`);
            if (rows.length < 2 || rows.length > 40) continue;
            for (const name of [`plain${number}`, `stored${number}`]) {
                const materialize = name.startsWith("stored");
                await this.server.tool("view_define", { name, sql: sql.ours, materialize });
                await this.postgres.exec(`CREATE VIEW ${name} AS ${sql.theirs}`);
                this.views.push({ name, materialize, sql: sql.ours });
                this.relations.push({ name, columns, key });
            }
            return;
        }
    }

    async #ours(sql, person) {
        const answer = this.server.tool("sql_query", { sql, limit: MOST_ROWS }, { person });
        return answer.then(({ rows }) => rows, (error) => error.message);
    }

    async #theirs(statements) {
        const options = { rowMode: "array", parsers: { 20: Number, 701: Number, 1700: Number } };
        try {
            return (await this.postgres.exec(statements.join(";\n"), options)).map(({ rows }) => rows);
        } catch (error) {
            if (statements.length === 1) return [error.message];
            const answers = [];
            for (const statement of statements) answers.push(...(await this.#theirs([statement])));
            return answers;
        }
    }

    // Gives for each statement what is wrong with our answer to one of the people, or null.
    async faults(statements, people = [OWNER, BOUND]) {
        const asked = statements.map(({ sql }) =>
            Promise.all(people.map((person) => this.#ours(sql.ours, person))));
        const theirs = await this.#theirs(statements.map(({ sql }) => sql.theirs));
        return (await Promise.all(asked)).map((answers, i) => {
            const { isSorted } = statements[i];
            if (theirs[i].length > MOST_ROWS) return null;
            const right = shown(theirs[i], isSorted);
            const at = answers.findIndex((answer) => shown(answer, isSorted) !== right);
            return at < 0 ? null : { person: people[at], given: shown(answers[at], isSorted), right };
        });
    }

    statement(choices) {
        return new Statements(choices, this.relations).statement();
    }

    // Tells of a fault by the simplest statement and the fewest rows that still show it. The other rows are gone then.
    async describe(decisions, person) {
        const made = await simplest(decisions, async (lists) => {
            const repeated = lists.map((list) => Choices.repeated(list));
            const faults = await this.faults(repeated.map((choices) => this.statement(choices)), [person]);
            return faults.map((fault, i) => fault && repeated[i].made);
        });
        const statement = this.statement(Choices.repeated(made));
        const fault = async () => (await this.faults([statement], [person]))[0];
        for (const { table, row } of [...this.rows]) {
            await this.#change(`DELETE FROM ${table} WHERE id = ${parseInt(row)}`);
            await this.#refreshViews();
            this.rows = this.rows.filter((other) => other.table !== table || other.row !== row);
            if (await fault()) continue;
            await this.#insert(table, [row]);
            await this.#refreshViews();
        }
        return this.#script(statement.sql, person, await fault());
    }

    // What shows the fault in SQLite's own shell.
    #script({ ours, theirs }, person, { given, right }) {
        let read = ours;
        const isRead = (name) => new RegExp(`\\b${name}\\b`).test(read);
        const views = [...this.views].reverse().filter(({ name, sql }) => isRead(name) && (read += sql)).reverse();
        const columns = COLUMNS.map(({ name, type }) => `${name} ${type}`);
        return [
            ...TABLES.filter(({ name }) => isRead(name))
                .map(({ name, key }) => `CREATE TABLE ${name}(${columns}, PRIMARY KEY(${key}));`),
            ...this.rows.filter(({ table }) => isRead(table))
                .map(({ table, row }) => `INSERT INTO ${table} VALUES(${row});`),
            ...views.map(({ name, materialize, sql }) => `CREATE ${materialize ? "TABLE" : "VIEW"} ${name} AS ${sql};`),
            `${ours};`,
            `-- ${person} gets\n${given}`,
            `-- PostgreSQL gives\n${right}`,
            `-- for\n${theirs}`,
        ].join("\n");
    }
}
