// The rows of `tavro-bench window`: the page in Chromium behind the driver, and the real application under Xvfb.

import fs from "node:fs";

import { launchBrowser, withPage } from "../tests/support/js/browser.mjs";
import { childrenOf } from "../tests/support/js/screen.mjs";
import { agentIn, settleIn, skipOnboarding, startRealDesktop } from "../tests/window/support/real-desktop.mjs";
import { startRealWindow } from "../tests/window/support/real-window.mjs";

const RUNS = 5;
const TABLES = 300;
const FIRST_CARDS = 24;  // the page draws the others when a person asks for them

async function printTimes(what, measure) {
    const times = [];
    for (let run = 0; run < RUNS; run += 1) times.push(await measure());
    times.sort((one, other) => one - other);
    const cells = ["", times[Math.floor(RUNS / 2)].toFixed(1), times.at(-1).toFixed(1)];
    console.log(what.padEnd(52), ...cells.map((cell) => cell.padStart(12)));
}

function printSize(what, size, unit) {
    console.log(what.padEnd(52), size.toFixed(1).padStart(9), unit);
}

// Runs in the page. `shownAt` gives the time after the first frame that holds that many of the elements.
function installStopwatch() {
    window.shownAt = (selector, count) => new Promise(function look(resolve) {
        const isThere = document.querySelectorAll(selector).length >= count;
        requestAnimationFrame(() => (isThere ? setTimeout(() => resolve(performance.now())) : look(resolve)));
    });
    window.signInShown = window.shownAt("#screen-signin:not([hidden])", 1);
}

// Runs in the page.
function codeKilobytes() {
    const code = performance.getEntriesByType("resource").filter(({ name }) => /\.(js|css)$/.test(name));
    return code.reduce((sum, file) => sum + file.decodedBodySize, 0) / 1000;
}

async function measureSignIn(page, { driver }) {
    await printTimes("page load to the sign-in screen", async () => {
        await page.goto(driver.url);
        return page.evaluate(() => window.signInShown);
    });
    printSize("scripts and styles", await page.evaluate(codeKilobytes), "KB");
}

// Runs in the page.
async function openData({ cached, tables, cards }) {
    const key = "tavro.data.v1:northwind:tables";
    const list = Array.from({ length: tables }, (_, table) => ({ name: `table_${table}`, column_count: 5 }));
    if (cached) localStorage.setItem(key, JSON.stringify({ at: Date.now(), value: { tables: list } }));
    else localStorage.clear();
    const start = performance.now();
    document.querySelector("[data-page=data]").click();
    return (await window.shownAt(".gcard", cards)) - start;
}

async function measureData(page, desktop) {
    const agent = agentIn(desktop, await settleIn(desktop));
    const columns = ["name", "owner", "stage", "amount", "closed_at"].map((name) => ({ name, type: "text" }));
    for (let table = 0; table < TABLES; table += 1) await agent("table_define", { name: `table_${table}`, columns });
    page.on("request", (request) => {
        if (request.postData()?.includes('"part":"rows"')) throw new Error("the page asked for a row count");
    });
    for (const cached of [false, true]) {
        const opening = { cached, tables: TABLES, cards: FIRST_CARDS };
        await printTimes(`Data from the ${cached ? "cache" : "server"}: ${TABLES} tables`, async () => {
            await page.goto(desktop.driver.url);
            await page.getByText("Connect Claude").waitFor();
            return page.evaluate(openData, opening);
        });
    }
}

async function measurePage() {
    const [browser, desktop] = await Promise.all([launchBrowser(), startRealDesktop()]);
    await withPage(browser, { viewport: { width: 1152, height: 720 } }, async (page) => {
        await page.addInitScript(installStopwatch);
        await skipOnboarding(page);
        await measureSignIn(page, desktop);
        await measureData(page, desktop);
    }).finally(() => Promise.all([browser.close(), desktop.stop()]));
}

// The proportional set size in MB: pages that are shared count in part.
function shareOfMemory(pid) {
    return fs.readFileSync(`/proc/${pid}/smaps_rollup`, "utf8").match(/^Pss: +(\d+)/m)[1] / 1024;
}

// The time includes the start of the screen reader that looks for the button.
async function launchOnce(sizes) {
    const window = await startRealWindow();
    try {
        const start = performance.now();
        const { pid } = window.launch().child;
        window.sees("Sign in with Google");
        const taken = performance.now() - start;
        await window.picture("webkit-launch");
        const webKit = childrenOf(pid).filter(({ name }) => name.startsWith("WebKit"));
        sizes.push(webKit.reduce((sum, child) => sum + shareOfMemory(child.pid), shareOfMemory(pid)));
        return taken;
    } finally {
        await window.stop();
    }
}

await measurePage();
const sizes = [];
await printTimes("launch of the application to its first screen", () => launchOnce(sizes));
printSize("memory with the window and WebKit's processes", Math.max(...sizes), "MB");
