// Pictures every phase into build/screenshots/builder, and checks its layout and accessibility.

import assert from "node:assert/strict";
import fs from "node:fs";
import { test } from "node:test";

import { assertAccessible, assertNoSidewaysScroll, screenshot } from "../../support/js/browser.mjs";
import { eventually } from "../../support/js/eventually.mjs";
import { assertReachedByTab } from "../../support/js/keyboard.mjs";
import { sourceFile } from "../../support/js/paths.mjs";
import { button, shown, startStage, VIEWPORT } from "./stage.mjs";
import { answer, OPENED, STATES } from "./states.mjs";

const stage = await startStage();

const LOOKS = [["light", 720], ["dark", 720], ["light", 360]];
const EXTENSION = { folder: "/Users/ana/Library/Application Support/Tavro Companion/extension", revealed: true };

// Runs in the frame.
const fits = (width) => innerWidth === width && innerHeight === Math.ceil(document.body.getBoundingClientRect().height);

async function picture({ page, screen }, name) {
    for (const [theme, width] of LOOKS) {
        await page.setViewportSize({ ...VIEWPORT, width });
        await page.evaluate((context) => window.bridge.setHostContext(context), { theme });
        await screen.locator(`html[data-theme=${theme}]`).waitFor();
        await eventually(() => screen.evaluate(fits, width), "the frame to take the page's height");
        const clip = await page.locator("iframe").boundingBox();
        await screenshot(page, `builder/${name}-${theme}-${width}`, { clip, fullPage: false });
        await assertNoSidewaysScroll(screen, name);
        if (width > 360) await assertAccessible(screen, `${name} (${theme})`);
    }
}

test("every phase looks right in both themes and in a narrow frame", async () => {
    let state = STATES.docs;
    const callTool = (params) => answer(params.arguments.op === "state" ? state : EXTENSION);
    await stage.show({ result: OPENED, callTool }, async (view) => {
        for (const [name, next] of Object.entries(STATES)) {
            state = { ...next, log: [...next.log, `Reached ${name}.`] };
            await shown(view.screen, `Reached ${name}.`);
            assert.equal(await view.screen.locator("img:not(.logo)").count(), 0, "a text became markup");
            if (name === "browser") {
                await button(view.screen, "Install the extension").click();
                await shown(view.screen, EXTENSION.folder);
            }
            await picture(view, name);
            await assertReachedByTab(view.page, name, view.screen);
        }
    });
});

test("the page holds the shared stylesheet and stays small without it", () => {
    const stylesheet = fs.readFileSync(sourceFile("packages/ui/tavro.css"), "utf8");
    assert.ok(Buffer.byteLength(stage.pageText.replace(stylesheet, "")) < 44_000);
});
