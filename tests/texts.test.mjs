// What the texts name exists: tools and their arguments, routes, settings, SQL functions. Such texts go stale first,
// because no compiler reads them.

import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { after, before, test } from "node:test";

import { startServer } from "./support/js/server.mjs";

const ROOT = new URL("..", import.meta.url).pathname;
const read = (file) => readFileSync(ROOT + file, "utf8");
const filesIn = (folder, endings) =>
    readdirSync(ROOT + folder, { recursive: true }).map((file) => `${folder}/${file}`).filter((file) => endings.test(file));
const matches = (text, pattern) => [...text.matchAll(pattern)].map((found) => found.slice(1));

// Names that begin like a tool's, and are members of answers or definitions, columns or arguments.
const NO_TOOLS = new Set(["connection_in_key", "connector_spec", "file_columns_not_used", "job_id", "outbox_id",
    "policy_columns", "policy_review_tasks", "site_note", "site_status", "table_columns_not_filled"]);

let server, tools, served;

before(async () => {
    server = await startServer();
    const list = await server.send("POST", "/mcp", {
        token: server.serviceToken, body: { id: 1, method: "tools/list" }, headers: { "x-tavro-person": "ana@example.com" },
    });
    tools = new Map(list.result.tools.map((tool) => [tool.name, tool]));
    const { topics } = await server.tool("workspace_guide", { topic: "?" });
    served = { tools: JSON.stringify(list.result.tools).replaceAll('\\"', '"') };
    for (const topic of ["", ...topics]) served[`guide ${topic}`] = (await server.tool("workspace_guide", { topic })).guide;
    // What the program says when it is asked: its sentences stand in the sources.
    for (const file of filesIn("core/src", /\.cpp$/))
        served[file] = matches(read(file), /"((?:[^"\\\n]|\\.)*)"/g).join("");
    for (const file of [...filesIn("core/src", /\.txt$/), ...filesIn("docs", /\.md$/), "README.md"])
        served[file] = read(file);
});
after(() => server.stop());

test("tools, and the arguments that they are shown with", () => {
    const subjects = new Set([...tools.keys()].map((name) => name.split("_")[0]));
    let named = 0;
    for (const [where, text] of Object.entries(served)) {
        // `connector_detach(connector='shop', confirm=true)`; agents' own texts often leave out the quotes.
        const isForAgents = where === "tools" || where.startsWith("guide") || where.endsWith("instructions.txt");
        const pattern = isForAgents ? /(?<![\w.<])([a-z]+_[a-z_]+)(\([^)]*\))?(?![\w>])/g
            : /`([a-z]+_[a-z_]+)(\([^`)]*\))?`/g;
        for (const [name, args] of matches(text, pattern)) {
            const isTool = tools.has(name);
            if (!isTool && (!subjects.has(name.split("_")[0]) || NO_TOOLS.has(name))) continue;
            assert.ok(isTool, `${where} names the tool ${name}`);
            named += 1;
            const known = tools.get(name).inputSchema.properties;
            for (const [argument] of matches(args ?? "", /[(,]\s*([a-z_]+)\s*=/g))
                assert.ok(argument in known, `${where}: ${name} has no argument ${argument}`);
        }
    }
    assert.ok(named > 300, `${named} tools named`);
});

test("routes", () => {
    const plain = (path) => path.replace(/\{[^}]*\}/g, "{}");
    const routes = matches(read("core/src/serve/server/routes.cpp"), /\{"([A-Z*]+)", "(\/[^"]*)"/g);
    const exists = (method, path) => routes.some(([known, route]) => {
        const steps = plain(route).split("/"), given = plain(path).split("/");
        return (known === method || known === "*") && steps.length === given.length &&
            steps.every((step, i) => step === "{}" || step === given[i]);
    });
    let named = 0;
    for (const [where, text] of Object.entries(served)) {
        if (!where.endsWith(".md")) continue;
        const shown = matches(text, /`(GET|PUT|POST|PATCH|DELETE) (\/(?:admin|provision|local|mcp|hub)[^\s`?"]*)/g);
        const called = matches(text, /^ *admin ([A-Z]+) '?(\/[^\s'?]*)/gm);
        for (const [method, path] of [...shown, ...called]) {
            named += 1;
            assert.ok(exists(method, path), `${where} names ${method} ${path}`);
        }
    }
    assert.ok(named > 30, `${named} routes named`);
});

test("settings", () => {
    // A setting exists where a program, a script or a build reads it.
    const programs = ["core/src", "libs", "apps", "tools"].flatMap((folder) =>
        filesIn(folder, /\.(cpp|h|js|mjs|txt)$|^tools\/\w+$/));
    const readers = [...programs, "Makefile", "CMakeLists.txt"].map(read).join("\n");
    const known = new Set(matches(readers, /["$({ ]((?:TAVRO|CORE)_[A-Z_]+)\b/g).flat());
    for (const [where, text] of Object.entries(served)) {
        if (!where.endsWith(".md") && !where.startsWith("guide") && where !== "tools") continue;
        for (const [name] of matches(text, /\b((?:TAVRO|CORE)_[A-Z_]+[A-Z])\b/g))
            assert.ok(known.has(name), `${where} names the setting ${name}`);
    }
});

test("SQL functions", async () => {
    const helpers = matches(served["guide sql"], /\b([a-z]+(?:_[a-z]+)*)\(([^)]*)\)/g);
    assert.ok(helpers.length > 12);
    for (const [name, args] of helpers) {
        const values = args.split(",").map((argument) => (argument.trim() === "p" ? "50" : "'year'"));
        await server.tool("sql_query", { sql: `SELECT ${name}(${values.join(",")})` });
    }
});
