// Protected data on a machine that several accounts share, and a protected engine that died: the real page, commands,
// server and keyring, and the vendor's stand-in.

import assert from "node:assert/strict";
import { after, test } from "node:test";

import { launchBrowser, screenshot, withPage } from "../support/js/browser.mjs";
import { OWNER } from "../support/js/desktop.mjs";
import { eventuallyPasses } from "../support/js/eventually.mjs";
import { childrenOf } from "../support/js/screen.mjs";
import { agentIn, settleIn, skipOnboarding, startRealDesktop } from "./support/real-desktop.mjs";
import { button, fromSwitcher, goTo, press, reads, sees } from "./support/steps.mjs";

const GUEST = "guest@stand-in.example";
const OPENS_FOR_OWNER = `All Tavro data on this Mac opens only with the Google account ${OWNER}, not with yours.`;

const browser = await launchBrowser();
after(() => browser.close());

// Opens the window of somebody who has protected their workspace, and runs `body(page, desktop, slug)`.
async function withProtectedData(t, body) {
    const desktop = await startRealDesktop();
    t.after(() => desktop.stop());
    const slug = await settleIn(desktop);
    await desktop.driver.invoke("protect_enable");
    // The driver answers a command's refusal with status 400.
    const options = { viewport: { width: 1152, height: 720 }, expectedErrors: [/status of 400.*\/invoke\//] };
    await withPage(browser, options, async (page) => {
        await skipOnboarding(page);
        await page.goto(desktop.driver.url);
        await sees(page, "Your data is protected");
        await body(page, desktop, slug);
    });
}

test("a second account learns whose key the data needs, before it stores anything and wherever it matters", (t) =>
    withProtectedData(t, async (page, desktop) => {
        await sees(page, "It opens only with this Mac and your Google account.");
        await fromSwitcher(page, "Sign out");
        desktop.standIn = await desktop.standIn.changeAccount(GUEST);
        await press(page, "Sign in with Google");
        await press(page, "New workspace");
        await sees(page, OPENS_FOR_OWNER);
        await screenshot(page, "window/real-second-account");
        await page.keyboard.type("Guest\n");
        await reads(page, "#ws-name", "Guest");
        await sees(page, OPENS_FOR_OWNER);

        await fromSwitcher(page, "Settings");
        await reads(page, "#prot-state", "Protected by another Google account");
        await reads(page, "#prot-reason", OPENS_FOR_OWNER);
        await press(page, "Turn off");
        await press(page, "Confirm: turn off");
        const refusal = `Could not turn protection off. Nothing changed. It takes the Google account ${OWNER}.`;
        await reads(page, "#toast", refusal);
        await screenshot(page, "window/real-second-account-settings");

        await fromSwitcher(page, "Lock now");
        await sees(page, `protected with ${OWNER}`);
        await press(page, "Unlock with Google");
        await sees(page, "Could not open this workspace.");
        desktop.standIn = await desktop.standIn.changeAccount(OWNER);
        await press(page, "Unlock with Google");
        await reads(page, "#ws-name", "Guest");
    }));

test("whoever signs out learns that the data is still open, and can lock it", (t) =>
    withProtectedData(t, async (page, desktop, slug) => {
        const agent = agentIn(desktop, slug);
        await fromSwitcher(page, "Sign out");
        await sees(page, "agent programs on this Mac can read and change it");
        await screenshot(page, "window/real-signed-out");
        await agent("sql_query", { sql: "SELECT 1" });
        await press(page, "Lock now");
        await sees(page, `protected with ${OWNER}`);
        // Without a server there is no file that tells agent programs where it is.
        await assert.rejects(async () => agent("sql_query", { sql: "SELECT 1" }), /core\.json/);
        await press(page, "Unlock with Google");
        await sees(page, "agent programs on this Mac can read and change it");
        await press(page, "Sign in with Google");
        await goTo(page, "home");
    }));

test("an engine that died on protected data reads as locked once it is started again", (t) =>
    withProtectedData(t, async (page, { driver }) => {
        const trayReads = (text) =>
            eventuallyPasses(async () => assert.equal((await driver.trayEntry("status")).text, text));
        const [engine] = childrenOf(driver.child.pid).filter(({ name }) => name === "tavro-core");
        process.kill(engine.pid, "SIGKILL");
        await trayReads("⚠ The engine stopped: open the window");
        await press(page, "Start again");
        await button(page, "Unlock with Google").waitFor();
        await trayReads("○ Locked: open the window");
    }));
