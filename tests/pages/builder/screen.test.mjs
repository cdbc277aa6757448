// The page's own rules, against answers that the test times.

import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";

import { eventually } from "../../support/js/eventually.mjs";
import { gate } from "../../support/js/peer.mjs";
import { button, heading, shown, startStage } from "./stage.mjs";
import { answer, OPENED, refusal, STATES } from "./states.mjs";

const stage = await startStage();

// Longer than the pause between two polls, for the proof that no further one comes.
const POLL_PAUSE_MS = 1500;

// The body also gets `server`, whose `poll` and `act` give the answers, and `tell(state)`, which returns once the page
// shows that state.
function showState(first, body, result = OPENED) {
    const server = { poll: () => answer(first), act: () => refusal("nothing to answer now") };
    const callTool = ({ arguments: args }) => (args.op === "state" ? server.poll() : server.act(args));
    return stage.show({ result, callTool }, async (view) => {
        let told = 0;
        const tell = (state) => {
            const line = `Told ${++told}.`;
            server.poll = () => answer({ ...state, log: [line] });
            return shown(view.screen, line);
        };
        await heading(view.screen, first.status_line);
        await body({ ...view, server, tell });
    });
}

const hasFocus = (locator) => locator.evaluate((element) => element === document.activeElement);

test("an opening that failed or was cancelled is told, and nothing is called", async () => {
    for (const [result, text] of [[refusal("`mode` is create or modify"), "create or modify"], [null, "cancelled"]]) {
        await stage.show({ result }, async ({ screen, calls }) => {
            await screen.getByRole("alert").getByText(text).waitFor();
            assert.deepEqual(calls, []);
        });
    }
});

test("new states keep what is typed and ticked, and the focus", () =>
    showState(STATES.entity_choice, async ({ page, screen, tell }) => {
        const box = (name) => screen.getByRole("checkbox", { name, exact: true });
        await box("Contacts").uncheck();
        assert.ok(await button(screen, "Bring these in").isDisabled());
        await box("Notes").press("Space");
        await tell({ ...STATES.entity_choice, paused: true, existing_streams: [] });
        assert.deepEqual([await box("Contacts").isChecked(), await box("Notes").isChecked()], [false, true]);
        assert.ok(await hasFocus(box("Notes")));

        await tell(STATES.secrets);
        assert.ok(await hasFocus(screen.locator("h1")), "the focus of what is gone");
        await screen.getByLabel("Client secret").pressSequentially("half");
        await tell({ ...STATES.verify, slots: STATES.verify.slots.map((slot) => ({ ...slot, filled: true })) });
        await page.keyboard.type("-whole");
        assert.equal(await screen.getByLabel("Client secret").inputValue(), "half-whole");
    }, { content: OPENED.content, structuredContent: {} }));

test("a refused action stays until the next one, a failed poll until one succeeds", () =>
    showState(STATES.auth_choice, async ({ screen, server, tell }) => {
        const [alert, held] = [screen.getByRole("alert"), gate()];
        server.poll = () => Promise.reject(new Error("the server is away"));
        await alert.getByText("the server is away").waitFor();
        await button(screen, "Continue").press("Enter");
        await alert.getByText("nothing to answer now").waitFor();
        await tell(STATES.auth_choice);
        assert.equal(await alert.innerText(), "nothing to answer now");
        assert.ok(await hasFocus(button(screen, "Continue")));

        server.act = () => held.released.then(() => answer(STATES.entities));
        await button(screen, "Continue").click();
        assert.ok(await button(screen, "Continue").isDisabled());
        assert.equal(await alert.count(), 0);
        held.release();
    }));

test("a link that the host cannot open is spelled out, beside the refusal of an action", () =>
    showState(STATES.auth_choice, async ({ page, screen }) => {
        const alert = screen.getByRole("alert");
        await page.evaluate(() => window.bridge.removeRequestHandler("ui/open-link"));
        await button(screen, "Continue").click();
        await alert.getByText("nothing to answer now").waitFor();
        await screen.getByRole("link", { name: "Documentation" }).click();
        await alert.getByText(STATES.auth_choice.docs_url).waitFor();
        assert.match(await alert.innerText(), /nothing to answer now/);
    }));

test("a poll that an action overtook is dropped, and polls come one at a time", () =>
    showState(STATES.auth_choice, async ({ screen, server }) => {
        const polls = [];
        server.poll = () => new Promise((resolve) => polls.push(resolve));
        server.act = () => answer(STATES.entities);
        await eventually(() => polls.length > 0);
        await button(screen, "Continue").click();
        await heading(screen, STATES.entities.status_line);
        await sleep(POLL_PAUSE_MS);
        assert.equal(polls.length, 1);
        polls[0](answer(STATES.auth_choice));
        await eventually(() => polls.length > 1);
        assert.equal(await screen.locator("h1").innerText(), STATES.entities.status_line);
    }));

test("the session can be continued for as long as the agent is away", () =>
    showState({ ...STATES.auth_choice, paused: true, claude_idle_s: 40 }, async ({ screen, server, tell, asked }) => {
        const resume = button(screen, "Continue the session");
        const idle = (seconds) => ({ ...STATES.entities, claude_idle_s: seconds });
        server.act = () => {
            server.poll = () => answer(idle(41));
            return server.poll();
        };
        await button(screen, "Continue").click();
        await heading(screen, STATES.entities.status_line);
        await resume.click();
        await eventually(() => asked.length > 0);
        assert.deepEqual(asked, [{ role: "user", content: [{ type: "text", text: STATES.entities.resume_text }] }]);
        for (const [seconds, offered] of [[42, 1], [0, 0], [120, 0], [121, 1]]) {
            await tell(idle(seconds));
            assert.equal(await resume.count(), offered, `after ${seconds} s`);
        }
    }));

test("only what was typed is saved, it stays after a refusal, and the end stops the polls", () =>
    showState(STATES.secrets, async ({ screen, server, calls, tell }) => {
        const input = screen.getByLabel("Client secret");
        await input.fill("s3cret");
        await button(screen, "Save").click();
        await screen.getByRole("alert").waitFor();
        server.act = () => answer({ login: "required" });
        await button(screen, "Save").click();
        await screen.getByRole("alert").getByText("Tavro's answer could not be read.").waitFor();
        server.act = () => answer(STATES.secrets);
        await button(screen, "Save").click();
        await eventually(async () => (await input.inputValue()) === "");
        const sent = calls.map((call) => call.arguments.values).filter(Boolean);
        assert.deepEqual(sent, Array(3).fill({ client_secret: "s3cret" }));

        await tell(STATES.done);
        const before = calls.length;
        await sleep(POLL_PAUSE_MS);
        assert.equal(calls.length, before);
    }));

test("browsers open on their extensions page until the companion is connected", () =>
    showState(STATES.browser, async ({ screen, server, tell }) => {
        const opened = [];
        server.act = ({ name, extensions }) => opened.push([name, extensions]) && answer({ opened: true });
        await button(screen, "Open Brave Browser").click();
        await tell({ ...STATES.browser, browser: { ...STATES.browser.browser, connected: true } });
        await button(screen, "Open Brave Browser").click();
        await tell({ ...STATES.browser, browser: { ...STATES.browser.browser, can_open: false } });
        assert.deepEqual(opened, [["Brave Browser", true], ["Brave Browser", false]]);
        assert.equal(await button(screen, "Open Brave Browser").count(), 0);
    }));

test("only the host is heard and answered, and its teardown ends the polls", () =>
    showState(STATES.auth_choice, async ({ page, screen, calls, tell }) => {
        const teardown = { jsonrpc: "2.0", id: "stranger", method: "ui/resource-teardown", params: {} };
        await screen.evaluate((message) => window.postMessage(message, "*"), teardown);
        await tell(STATES.entities);

        const ask = (method) => page.evaluate((name) => new Promise((resolve) => {
            window.addEventListener("message", ({ data }) => data.id === name && resolve(data));
            window.frames[0].postMessage({ jsonrpc: "2.0", id: name, method: name }, "*");
        }), method);
        assert.deepEqual((await ask("ping")).result, {});
        assert.equal((await ask("toString")).error.code, -32601);
        assert.deepEqual(await page.evaluate(() => window.bridge.teardownResource({})), {});
        const before = calls.length;
        await sleep(2 * POLL_PAUSE_MS);
        assert.ok(calls.length <= before + 1, "more than the poll that was under way");
    }));
