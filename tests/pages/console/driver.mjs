// The console in Chromium, against a real server of the test's own.

import assert from "node:assert/strict";
import { after, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";

import { aimAndClick, launchBrowser, withPage } from "../../support/js/browser.mjs";
import { eventuallyPasses } from "../../support/js/eventually.mjs";
import { startPeer } from "../../support/js/peer.mjs";
import { ADMIN_TOKEN, startServer } from "../../support/js/server.mjs";

export const browser = await launchBrowser();
after(() => browser.close());

// What Chromium logs for an answer with this status; for `expectedErrors`.
export const refusal = (status) => new RegExp(`status of ${status}`);

export const press = (within, name) => aimAndClick(within.getByRole("button", { name, exact: true }));

// What the link has the person's assistant do.
export const requestIn = async (within, name) =>
    new URL(await within.getByRole("link", { name }).getAttribute("href")).searchParams.get("q");

// Does what makes the page ask that question, and answers it.
export async function whenAsked(page, question, answer, act) {
    const [dialog] = await Promise.all([page.waitForEvent("dialog").then(async (dialog) => {
        await (answer === "yes" ? dialog.accept() : dialog.dismiss());
        return dialog;
    }), act()]);
    assert.equal(dialog.message(), question);
}

// Acts eight times within a second, as somebody impatient does, whatever the page shows by then. That second passes on the
// page's clock, since a busy machine would pause for so long that each act counts. The test installs the clock before it
// opens the page.
export async function impatiently(page, act) {
    await page.clock.pauseAt(await page.evaluate(() => Date.now() + 60_000));
    for (let times = 0; times < 8; ++times) {
        await act();
        await sleep(120);
        await page.clock.runFor(120);
    }
    await page.clock.resume();
}

export async function pressImpatiently(page, button) {
    await button.hover();
    await impatiently(page, async () => {
        await page.mouse.down();
        await page.mouse.up();
    });
}

export class Console {
    #requests = [];

    constructor(page, server) {
        Object.assign(this, { page, server });
        page.on("request", (request) => this.#requests.push(request));
    }

    async open(address = this.server.url("/console")) {
        await this.page.goto(address);
        await this.typeToken(ADMIN_TOKEN);
        await this.page.getByText("administrator", { exact: true }).first().waitFor();
    }

    async typeToken(token) {
        await this.page.getByLabel("Administrator token").fill(token);
        // The Enter key does nothing while the form is still at work.
        await this.page.locator("#open:enabled").waitFor();
        await this.page.keyboard.press("Enter");
    }

    // Shows the tab and gives its section once it is drawn.
    async tab(title) {
        await press(this.page.getByRole("navigation"), title);
        const section = this.page.getByRole("region", { name: title, exact: true });
        await section.getByText("Loading…").waitFor({ state: "detached" });
        return section;
    }

    card(name) {
        return this.page.getByRole("group", { name, exact: true });
    }

    get switcher() {
        return this.page.getByLabel("Workspace", { exact: true });
    }

    // Waits for a toast with exactly this text, or one that matches.
    async toast(text, { bad = false } = {}) {
        const box = this.page.locator("#toast");
        await eventuallyPasses(async () => {
            (text instanceof RegExp ? assert.match : assert.equal)(await box.textContent(), text);
        });
        assert.equal(await box.evaluate((element) => element.classList.contains("bad")), bad, "the toast's colour");
    }

    // The page's requests so far whose "METHOD /path?query" matches.
    sent(pattern) {
        const line = (request) => `${request.method()} ${request.url().replace(/^\w+:\/\/[^/]+/, "")}`;
        return this.#requests.filter((request) => pattern.test(line(request)));
    }

    tracked() {
        const events = this.sent(/\/admin\/track$/).map((request) => request.postDataJSON());
        return events.map(({ action, outcome }) => (outcome === "ok" ? action : `${action} ${outcome}`));
    }
}

// The texts of a table's cells, row by row, as soon as the page shows it.
export async function rowsOf(card) {
    const cells = (rows) => rows.map((row) => [...row.cells].map((cell) => cell.textContent));
    const rows = card.locator("tbody tr");
    await rows.first().waitFor();
    return rows.evaluateAll(cells);
}

export async function expectText(locator, pattern) {
    await eventuallyPasses(async () => assert.match(await locator.textContent(), pattern));
}

// `body` gets { ui, page, server, provider }. The provider is a scripted peer, which also stands in for the catalogue
// of company servers. `environment` adds to the server's; the other options are those of `withPage`.
export function consoleTest(name, body, { environment, ...options } = {}) {
    test(name, async (t) => {
        const provider = await startPeer();
        t.after(() => provider.stop());
        const server = await startServer({
            TAVRO_ALLOW_LOCAL: "1",
            TAVRO_CATALOG_URL: provider.url(),
            TAVRO_CATALOG_REFRESH_SECS: "0",
            TAVRO_WRITEBACK_TICK_MS: "20",
            ...environment,
        });
        t.after(() => server.stop());
        await withPage(browser, options, (page) => body({ ui: new Console(page, server), page, server, provider }));
    });
}
