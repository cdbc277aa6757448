// What a person does in the window, and what they then see.

import assert from "node:assert/strict";

import { aimAndClick } from "../../support/js/browser.mjs";
import { eventuallyPasses } from "../../support/js/eventually.mjs";

export const button = (scope, name) => scope.getByRole("button", { name, exact: true });
export const press = (scope, name) => aimAndClick(button(scope, name));
export const sees = (scope, text) => scope.getByText(text).locator("visible=true").first().waitFor();
export const goTo = (page, name) => page.locator(`nav [data-page=${name}]`).click();

export async function fromSwitcher(page, entry) {
    await page.click("#ws-switch");
    await page.locator("#ws-menu").getByText(entry, { exact: true }).click();
}

export const dataCard = (page, kind, name) =>
    page.locator(`.gcard[data-kind=${kind}][data-name=${JSON.stringify(name)}]`);

export async function typeServerAddress(page, address) {
    await press(page, "Add connector");
    await page.click("#cx-mcp");
    await page.fill("#mcp-url", address);
    await page.keyboard.press("Enter");
}

// Waits until the element's text is that text, or matches that pattern.
export function reads(page, selector, expected) {
    const compare = expected instanceof RegExp ? assert.match : assert.equal;
    return eventuallyPasses(async () => compare(await page.textContent(selector), expected));
}

export const focusedName = (page) => page.evaluate(() => {
    const { ariaLabel, id, innerText } = document.activeElement;
    return ariaLabel || id || innerText;
});

export const cacheKeys = (page) =>
    page.evaluate(() => Object.keys(localStorage).filter((key) => key.startsWith("tavro.data.")));
