// The Data and Extensions pages with answers that a real workspace does not readily give.

import assert from "node:assert/strict";
import { test } from "node:test";

import { eventually } from "../support/js/eventually.mjs";
import { CONNECTORS, extension, HARD_NAMES, HARD_PIECES, NO_PIECES, PIECES, SERVERS } from "./support/sample.mjs";
import { answered, failing, never, pass, scriptedWindow } from "./support/scripted-host.mjs";
import { button, dataCard, focusedName, goTo, press, reads, sees } from "./support/steps.mjs";

const withWindow = await scriptedWindow();

test("a failed request is told above the page and tried again, and later Data draws from the cache", () => {
    const replies = { data_part: ({ part }) => (part === "tables" ? failing("database: locked")() : PIECES[part]) };
    return withWindow({ replies, realClock: true }, async (page, host) => {
        await goTo(page, "data");
        await reads(page, "#trouble-text", "What you see may be missing or old: database: locked");
        assert.equal(await page.locator("#data-summary .empty").count(), 0);
        host.replies.data_part = ({ part }) => PIECES[part];
        await sees(page, "Invoices");
        await page.locator("#trouble").waitFor({ state: "hidden" });

        host.replies.data_part = never;
        await page.reload();
        await goTo(page, "data");
        await sees(page, "Revenue");
    });
});

test("every page warns while the engine is down, and shows what it holds once that is back", () => {
    const down = { available: true, running: false, detail: "the core stopped:\n[warning] a line of the log" };
    const replies = { connectors_state: failing("x"), mcp_connections: failing("x"), extensions: failing("x") };
    return withWindow({ replies }, async (page, host) => {
        await sees(page, "Connect Claude");
        const { engine } = host.state;
        host.state.engine = down;
        for (const name of ["connectors", "extensions", "data", "home"]) {
            await goTo(page, name);
            await pass(page, 2000);
            await reads(page, "#trouble-text", "The engine has stopped. Until it runs again, nothing new is read or saved.");
            assert.equal(await page.locator("#pages [role=alert]:visible").count(), 1, name);
        }
        await goTo(page, "connectors");
        assert.equal(await page.locator("#cx-grid .card").count(), 0, "no server looks as if it were new");
        await press(page, "Start again");
        await host.waitForCalls("restart_engine");
        host.state.engine = engine;
        host.replies.connectors_state = { connectors: CONNECTORS };
        host.replies.mcp_connections = { connections: SERVERS };
        await pass(page, 4000);
        await sees(page, "Sales Crm");
        await page.locator("#trouble").waitFor({ state: "hidden" });
    });
});

test("what an agent builds appears beside the person who waits for it", () =>
    withWindow({ pieces: NO_PIECES }, async (page, host) => {
        await goTo(page, "data");
        await sees(page, "Nothing here yet");
        host.pieces = PIECES;
        await pass(page, 2000);
        await pass(page, 16);
        await sees(page, "Invoices");
        assert.equal(await page.getByText("Nothing here yet").locator("visible=true").count(), 0);
    }));

test("Data begins with the first tables, and tells of those that the engine does not list", () => {
    const tables = Array.from({ length: 199 }, (_, index) => ({ name: `t_${index}`, kind: "table" }));
    const attention = [{ kind: "", text: "checks failing", names: tables.slice(0, 45).map(({ name }) => name) }];
    const status = { health: { ok: false, attention } };
    const pieces = { ...PIECES, tables: { tables, unlisted: { table: 171 } }, status };
    return withWindow({ pieces }, async (page) => {
        await goTo(page, "data");
        await pass(page, 16);
        await sees(page, /^199 · 171 more are not listed/);
        assert.equal(await page.locator("#data-sub").innerText().then((text) => text.replace(/\s+/g, " ")),
            "Needs attention: checks failing: t_0, t_1, t_2, t_3, t_4 40 more");
        const cards = page.locator(".gcard[data-kind=table]");
        assert.equal(await cards.count(), 24);
        await press(page, "Show all 199");
        assert.equal(await cards.count(), 199);
    });
});

test("a connector's card holds its tables, and sheets lead from one object to the next", () =>
    withWindow({ realClock: true }, async (page, host) => {
        await goTo(page, "data");
        await sees(page, "12 to look at");
        assert.equal(await dataCard(page, "table", "crm_deals").count(), 1);
        await dataCard(page, "connector", "billing").getByRole("button", { name: /Billing.*Failing/ }).waitFor();

        await dataCard(dataCard(page, "connector", "sales_crm"), "table", "crm_deals").press("Enter");
        await sees(page, "12,480 rows");
        assert.deepEqual(await page.locator("#data-sheet dd").allTextContents(), [
            "12,480", "9", "Sales Crm", "Deals of Sales Crm", "by itself, every 30 min", "ok, 2026-11-04 09:30",
            "Europe, US team (US_team) (all)", "one row per record and connection",
        ]);
        await press(page.locator("#data-sheet"), "Open Pipeline");
        assert.equal(await page.getAttribute(".gcard.selected", "data-name"), "open_pipeline");
        await page.keyboard.press("Escape");
        assert.match(await focusedName(page), /Crm Deals/);
        assert.deepEqual(host.calls("data_part").filter(({ table }) => table), [
            { part: "rows", table: "crm_deals", workspace: "northwind" },
        ]);
    }));

test("any name stays a text, and opens its own sheet", () =>
    withWindow({ pieces: HARD_PIECES, realClock: true }, async (page) => {
        await goTo(page, "data");
        for (const name of HARD_NAMES) {
            await dataCard(page, "table", name).click();
            await reads(page, ".gcard.selected", /100,000\+ rows/);
            await press(page, "Copy the request");
            const request = `Using Tavro, change the table "${name}" in my workspace: `;
            await eventually(async () => (await page.evaluate(() => navigator.clipboard.readText())) === request);
            await press(page, "Close");
        }
        assert.equal(await page.locator("#page-data img").count(), 0);
    }));

test("a download without a total, its failure, a cancel and the menu that outlasts the poll", () =>
    withWindow({}, async (page, host) => {
        const answer = (more) => (host.replies.extensions = { extensions: [extension(more)] });
        async function poll(more) {
            answer(more);
            await pass(page, 2000);
            await answered(page, "extensions");
        }
        await goTo(page, "extensions");
        await button(page, "Install Search by meaning").waitFor();
        answer({ state: "downloading" });
        await press(page, "Install Search by meaning");
        await reads(page, ".progress-text", "Downloading…");
        await button(page, "Cancel download").focus();
        await poll({ state: "downloading", progress: { done: 999, total: 1.25e9 } });
        await reads(page, ".progress-text", "Downloading 999 B of 1.3 GB");
        assert.equal(await focusedName(page), "Cancel download");

        for (const _ of [1, 2]) await poll({ state: "failed" });
        await sees(page, "Failed: the download did not finish.");
        answer({ state: "downloading" });
        await press(page, "Retry Search by meaning");
        await button(page, "Cancel download").waitFor();
        answer({ state: "cancelling" });
        await press(page, "Cancel download");
        await answered(page, "extensions");

        await poll({ state: "installed" });
        await press(page, "Options for Search by meaning");
        await poll({ state: "installed", purpose: "Another purpose." });
        assert.ok(await page.getByRole("menuitem", { name: "Remove" }).isVisible());
        assert.deepEqual(host.events.filter((event) => /^(extension_install|search_offer_shown) /.test(event)), [
            "search_offer_shown ok", "extension_install error", "extension_install cancelled",
        ]);
    }));
