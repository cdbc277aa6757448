// Looks at every scene in both themes and at every size, and writes its pictures to screenshots/window in the build
// folder.

import assert from "node:assert/strict";
import { describe, test } from "node:test";

import { assertAccessible, screenshot } from "../support/js/browser.mjs";
import { assertReachedByTab } from "../support/js/keyboard.mjs";
import { SCENES } from "./support/scenes.mjs";
import { scriptedWindow } from "./support/scripted-host.mjs";
import { sees } from "./support/steps.mjs";

const SIZES = {
    large: { width: 1152, height: 720 },
    small: { width: 800, height: 500 },
    phone: { width: 390, height: 780 },
};

const withWindow = await scriptedWindow();

// Runs in the page. Names what sticks out of the window or of its own box, and buttons that no scrolling reveals.
function layoutFaults() {
    const name = (element) => element.id || element.className || element.tagName;
    const shown = [...document.body.querySelectorAll(":not(svg, svg *)")].filter((node) => node.checkVisibility());
    const isMeantToCut = (element) => element.matches(".one-line, .nav-label, .progress, .orbit, input");

    function isOutOfReach(element) {
        for (let box = element.parentElement; box; box = box.parentElement) {
            const { overflowY, position } = getComputedStyle(box);
            if (overflowY === "auto") return false;
            if (position === "fixed") break;
        }
        const { top, bottom } = element.getBoundingClientRect();
        return top < 0 || bottom > innerHeight;
    }

    function faultOf(element) {
        const { left, right } = element.getBoundingClientRect();
        if (left < -0.5 || right > innerWidth + 0.5) return "leaves the window";
        if (element.scrollWidth > element.clientWidth + 1 && !isMeantToCut(element)) {
            if (element.matches(".card, .btn, .choice, .gcard") || getComputedStyle(element).overflowX !== "visible") {
                return "is too narrow for its content";
            }
        }
        return element.matches("button") && isOutOfReach(element) ? "is out of reach" : null;
    }

    return shown.filter(faultOf).map((element) => `${name(element)} ${faultOf(element)}`);
}

function lookAt(name, { steps = [], shows, online, ...setup }) {
    return withWindow({ ...setup, realClock: true }, async (page, host) => {
        for (const step of steps) await step(page, host);
        await sees(page, shows);
        await page.mouse.move(0, 0);
        const faults = [];
        for (const size of online ? ["large", "small", "phone"] : ["large", "small"]) {
            await page.setViewportSize(SIZES[size]);
            for (const theme of ["light", "dark"]) {
                await page.emulateMedia({ colorScheme: theme });
                await screenshot(page, `window/${name}-${size}-${theme}`, { fullPage: false });
            }
            faults.push(...(await page.evaluate(layoutFaults)).map((fault) => `${size}: ${fault}`));
        }
        assert.deepEqual(faults, []);
        await page.setViewportSize(SIZES.large);
        for (const theme of ["light", "dark"]) {
            await page.emulateMedia({ colorScheme: theme });
            await assertAccessible(page, `${name} in ${theme}`);
        }
        for (const size of online ? ["small", "phone"] : ["small"]) {
            await page.setViewportSize(SIZES[size]);
            await assertReachedByTab(page, `${name} (${size})`);
        }
    });
}

describe("scenes", { concurrency: 3 }, () => {
    for (const [name, scene] of Object.entries(SCENES)) test(name, () => lookAt(name, scene));
});
