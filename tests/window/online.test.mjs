// The page in a browser, with the bridge and the offline worker, against a scripted online service.

import assert from "node:assert/strict";
import fs from "node:fs";
import { after, test } from "node:test";

import { launchBrowser, withPage } from "../support/js/browser.mjs";
import { sourceFile } from "../support/js/paths.mjs";
import { servePage } from "./support/page-files.mjs";
import { PIECES } from "./support/sample.mjs";
import { fromSwitcher, goTo, press, sees } from "./support/steps.mjs";

const ME = { email: "maria@sky.example", workspaces: [{ slug: "sky", name: "Sky", kind: "cloud", role: "owner" }] };

const browser = await launchBrowser();
after(() => browser.close());

async function withService(expectedErrors, body) {
    const service = await servePage();
    service.on("/console/api/me", { json: ME });
    service.on("/console/api/track", { status: 204 });
    service.on("/favicon.ico", { status: 204 });
    service.on("/console/api/ui/data", ({ query }) => ({ json: PIECES[query.get("part")] }));
    await withPage(browser, { expectedErrors }, (page) => body(page, service)).finally(() => service.stop());
}

// Runs in the page.
async function cachedPaths() {
    await navigator.serviceWorker.ready;
    const requests = await (await caches.open("tavro-app-v1")).keys();
    return requests.map((request) => new URL(request.url).pathname);
}

test("a person signs in and finds nothing that needs a Mac", () => withService([/401/], async (page, service) => {
    service.on("/console/api/me", { status: 401 });
    service.on("/console/login", () => {
        service.on("/console/api/me", { json: ME });
        return { status: 302, headers: { location: "/app/" } };
    });
    await page.goto(service.url("/app/"));
    await press(page, "Sign in with Google");
    await sees(page, "Your data stays in your workspace, encrypted.");
    assert.equal(await page.locator("#checklist .step").count(), 2);
    assert.equal(await page.evaluate(() => localStorage.getItem("tavro-return-app")), "1");

    await goTo(page, "data");
    await sees(page, "Open Pipeline");
    assert.equal(service.requests("/console/api/ui/data")[0].headers["x-tavro-workspace-slug"], "sky");
    assert.equal(await page.isVisible("#b-backup"), false);
    await fromSwitcher(page, "Settings");
    assert.deepEqual(await page.locator("#page-settings h2:visible").allTextContents(), ["Account", "Workspaces"]);
}));

test("the worker keeps every file, and no answer, for offline", () => withService([/ERR_/], async (page, service) => {
    await page.goto(service.url("/app/manifest.webmanifest"));
    await page.evaluate(() => caches.open("tavro-app-v0"));
    const loaded = new Set();
    page.on("request", (request) => loaded.add(new URL(request.url()).pathname));
    await page.goto(service.url("/app/"));
    await sees(page, "Connect Claude");
    await page.waitForFunction(() => navigator.serviceWorker.controller?.state === "activated");
    assert.deepEqual(await page.evaluate(() => caches.keys()), ["tavro-app-v1"]);

    const logos = fs.readdirSync(sourceFile("apps/desktop/ui/logos")).map((name) => `/app/logos/${name}`);
    const cached = await page.evaluate(cachedPaths);
    assert.deepEqual([...loaded, ...logos].filter((path) => path.startsWith("/app/") && !cached.includes(path)), []);
    await goTo(page, "data");
    await sees(page, "Open Pipeline");
    assert.deepEqual((await page.evaluate(cachedPaths)).filter((path) => !path.startsWith("/app/")), []);

    service.stop();
    await page.goto(service.url("/app/?from=home-screen"));
    await sees(page, "Loading…");
}));
