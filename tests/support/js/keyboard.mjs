// Walks through a page by the Tab key, as somebody does who has no mouse.

import assert from "node:assert/strict";

const TABS_AT_ONCE = 25;
const MOST_ROUNDS = 80;

// Runs in the page. Whatever can be opened is opened, so that the walk also leads through what it holds. Each Tab looks
// at where the one before has led.
function begin() {
    for (const details of document.querySelectorAll("details")) details.open = true;
    const toast = document.getElementById("toast");
    if (toast) Object.assign(toast, { hidden: false, textContent: "Sales has one person more" });
    const stops = new Set();
    const faults = [];
    const name = (element) => element?.outerHTML.replace(/\s+/g, " ").slice(0, 160);

    function judge(stop) {
        const { outlineStyle, outlineWidth } = getComputedStyle(stop);
        if (outlineStyle === "none" || outlineWidth === "0px") faults.push(`does not show its focus: ${name(stop)}`);
        // What is larger than the window is looked at where it shows.
        const { left, right, top, bottom } = stop.getBoundingClientRect();
        const middle = (start, end, size) => (Math.max(start, 0) + Math.min(end, size)) / 2;
        const at = document.elementFromPoint(middle(left, right, innerWidth), middle(top, bottom, innerHeight));
        const isSeen = at && (stop.contains(at) || at.contains(stop) || at.closest("label")?.control === stop);
        if (!isSeen) faults.push(`has the focus out of sight, behind ${name(at)}: ${name(stop)}`);
    }

    function onTab(event) {
        const stop = document.activeElement;
        const isRound = stops.has(stop);
        if (isRound) {
            event.preventDefault();
            event.stopImmediatePropagation();
        } else if (stops.size > 0 && stop !== document.body) {
            judge(stop);
        }
        stops.add(stop);
        window.walk.isRound = isRound;
    }

    window.walk = { stops, faults, isRound: false, end: () => window.removeEventListener("keydown", onTab, true) };
    window.addEventListener("keydown", onTab, true);
}

// Runs in the page. An open dialog keeps the focus, so only its own controls count.
function end() {
    const { stops, faults } = window.walk;
    window.walk.end();
    const CONTROLS = "a[href], button, input, select, textarea, summary, [role=button], [role=link], [tabindex='0']";
    const all = [...stops].filter((stop) => stop !== document.body);
    const dialog = all[0]?.closest("[role=dialog]");
    const scope = dialog && all.every((stop) => dialog.contains(stop)) ? dialog : document.body;

    // The arrow keys lead from one member of a group to the others.
    const groupOf = (control) =>
        control.closest("[role=radiogroup], [role=menu]") ?? (control.type === "radio" ? control.name : null);
    const groups = new Set(all.map(groupOf).filter(Boolean));
    const isPointedAt = (element) => getComputedStyle(element).cursor === "pointer" &&
        getComputedStyle(element.parentElement).cursor !== "pointer";
    const isUsable = (element) => !element.closest("[inert], :disabled") &&
        element.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true });
    const isReached = (element) => stops.has(element.closest("label")?.control) || groups.has(groupOf(element)) ||
        all.some((stop) => stop === element || (!element.matches(CONTROLS) && element.contains(stop)));
    const missed = [...scope.querySelectorAll("*")]
        .filter((element) => (element.matches(CONTROLS) || isPointedAt(element)) && isUsable(element))
        .filter((element) => !isReached(element));
    return [...faults, ...missed.map((element) => `is out of reach: ${element.outerHTML.slice(0, 160)}`)];
}

// Fails when the mouse reaches a control that Tab does not, or when the focus cannot be seen. `frame` is where the
// controls are, if that is not the page itself.
export async function assertReachedByTab(page, what = "the page", frame = page) {
    await frame.evaluate(begin);
    let isRound = false;
    for (let round = 0; round < MOST_ROUNDS && !isRound; ++round) {
        await Promise.all(Array.from({ length: TABS_AT_ONCE }, () => page.keyboard.press("Tab")));
        isRound = await frame.evaluate(() => window.walk.isRound);
    }
    assert.ok(isRound, `Tab never comes round ${what}`);
    assert.deepEqual(await frame.evaluate(end), [], `${what} by keyboard`);
}
