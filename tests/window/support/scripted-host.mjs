// The real page over a scripted `window.tavro.invoke`, for what the real commands cannot be made to do.

import { after } from "node:test";

import { launchBrowser, withPage } from "../../support/js/browser.mjs";
import { eventually } from "../../support/js/eventually.mjs";
import { servePage } from "./page-files.mjs";
import { appState, extension, NORTHWIND, PIECES } from "./sample.mjs";

export const failing = (text) => () => Promise.reject(new Error(text));
export const never = () => new Promise(() => {});

// A command's reply is a value or a function of its arguments. A command without one answers null.
export class Host {
    state = appState();
    workspaces = [NORTHWIND];
    pieces = PIECES;
    storage = { "tavro.tools_step": "done" };
    replies = {
        get_state: () => this.state,
        workspace_api: () => ({ workspaces: this.workspaces }),
        data_part: ({ part }) => this.pieces[part],
        browsers: [{ id: "chromium", name: "Chromium" }, { id: "brave", name: "Brave" }],
        mcp_connections: { connections: [] },
        connectors_state: { connectors: [] },
        extensions: { extensions: [extension()] },
    };
    #calls = [];

    // `setup` adds to `state` and `replies`, and replaces the other members.
    constructor({ state, replies, ...members } = {}) {
        Object.assign(this, members);
        Object.assign(this.state, state);
        Object.assign(this.replies, replies);
    }

    async answer(name, args) {
        this.#calls.push({ name, args });
        const reply = this.replies[name] ?? null;
        try {
            return { value: typeof reply === "function" ? await reply(args, this) : reply };
        } catch (error) {
            return { error: error.message };
        }
    }

    // The arguments of each call of that command so far.
    calls(name) {
        return this.#calls.filter((call) => call.name === name).map((call) => call.args);
    }

    waitForCalls(name, count = 1) {
        return eventually(() => this.calls(name).length >= count && this.calls(name), `${count} call(s) of ${name}`);
    }

    // The usage events so far, as "action outcome".
    get events() {
        return this.calls("track_event").map(({ action, outcome }) => `${action} ${outcome}`);
    }
}

// Runs in the page. As on the desktop, a failure is a bare text.
function installInvoke(storage) {
    for (const [key, text] of Object.entries(storage)) localStorage.setItem(key, text);
    window.openCalls = new Set();
    async function invoke(name, args) {
        const call = { name };
        window.openCalls.add(call);
        const { value, error } = await window.askHost(name, args);
        window.openCalls.delete(call);
        if (error !== undefined) throw error;
        return value;
    }
    window.tavro = { invoke };
}

// Gives `withWindow(setup, body)`, which opens the page on a Host of that setup and runs `body(page, host)`. The
// page's clock stands still until the test moves it, unless the setup says `realClock`. `before(page)` runs before the
// page loads.
export async function scriptedWindow() {
    const [browser, files] = await Promise.all([launchBrowser(), servePage()]);
    after(() => Promise.all([browser.close(), files.stop()]));
    const options = { viewport: { width: 1152, height: 720 }, permissions: ["clipboard-read", "clipboard-write"] };

    return ({ realClock, before, ...setup }, body) => withPage(browser, options, async (page) => {
        const host = new Host(setup);
        await page.exposeFunction("askHost", (name, args) => host.answer(name, args));
        await page.addInitScript(installInvoke, host.storage);
        if (!realClock) await stopClock(page);
        await before?.(page);
        await page.goto(files.url("/app/"));
        await body(page, host);
    });
}

async function stopClock(page) {
    const start = Date.UTC(2026, 10, 4);
    await page.clock.install({ time: start });
    await page.clock.pauseAt(start + 3_600_000);
}

// Moves the page's clock on, and waits until the state polls of that time are answered and drawn.
export async function pass(page, milliseconds) {
    await page.clock.runFor(milliseconds);
    await answered(page, "get_state");
}

// Waits until the page has the answer to every call of that command.
export function answered(page, name) {
    return eventually(() => page.evaluate((name) => ![...window.openCalls].some((call) => call.name === name), name));
}
