// Walks through a page by the Tab key, as somebody does who has no mouse.

import assert from "node:assert/strict";

const MOST_STOPS = 2000;
const MOST_WALKS = 5;

// Runs in the page. Whatever can be opened is opened, so that the walk also leads through what it holds. The page's
// message is shown, since it must not hide the focus either.
function begin() {
    for (const details of document.querySelectorAll("details")) details.open = true;
    const toast = document.getElementById("toast");
    if (toast) Object.assign(toast, { hidden: false, textContent: "Saved Sales" });
    window.walk = { reached: new Set(), stops: new Set(), faults: [], isRedrawn: false };
    document.addEventListener("focusin", ({ target }) => window.walk.reached.add(target));
    const noteRedrawing = () => (window.walk.isRedrawn = true);
    new MutationObserver(noteRedrawing).observe(document.body, { childList: true, subtree: true });
}

// Runs in the page after each Tab. False once the walk comes to where it has been. Behind the last control, Tab leads
// through the browser's own window, which may give the focus back only after the next Tab.
async function noteStop() {
    const { stops, faults } = window.walk;
    const stop = document.activeElement;
    if (stop === document.body) return true;
    if (stops.has(stop)) return false;
    stops.add(stop);

    const name = (element) => element?.outerHTML.replace(/\s+/g, " ").slice(0, 160);
    const { outlineStyle, outlineWidth } = getComputedStyle(stop);
    if (outlineStyle === "none" || outlineWidth === "0px") faults.push(`does not show its focus: ${name(stop)}`);

    // What is larger than the window is looked at where it shows.
    function lyingOnIt() {
        const { left, right, top, bottom } = stop.getBoundingClientRect();
        const middle = (start, end, size) => (Math.max(start, 0) + Math.min(end, size)) / 2;
        const at = document.elementFromPoint(middle(left, right, innerWidth), middle(top, bottom, innerHeight));
        const isSeen = at && (stop.contains(at) || at.contains(stop) || at.closest("label")?.control === stop);
        return isSeen ? null : at ?? document.body;
    }
    const nextFrame = () => new Promise(requestAnimationFrame);
    if (lyingOnIt()) await nextFrame().then(nextFrame);
    if (lyingOnIt()) faults.push(`has the focus out of sight, behind ${name(lyingOnIt())}: ${name(stop)}`);
    return true;
}

// Runs in the page. An open dialog keeps the focus, so only its own controls count.
function findFaults() {
    const { reached, faults } = window.walk;
    document.activeElement.blur();
    const CONTROLS = "a[href], button, input, select, textarea, summary, [role=button], [role=link], [tabindex='0']";
    const all = [...reached];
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
    const isReached = (element) => reached.has(element.closest("label")?.control) || groups.has(groupOf(element)) ||
        all.some((stop) => stop === element || (!element.matches(CONTROLS) && element.contains(stop)));
    const missed = [...scope.querySelectorAll("*")]
        .filter((element) => (element.matches(CONTROLS) || isPointedAt(element)) && isUsable(element))
        .filter((element) => !isReached(element));
    return [...faults, ...missed.map((element) => `is out of reach: ${element.outerHTML.slice(0, 160)}`)];
}

// Fails when the mouse reaches a control that Tab does not, or when the focus cannot be seen. `frame` is where the
// controls are, if that is not the page itself.
export async function assertReachedByTab(page, what = "the page", frame = page) {
    // A page that draws itself anew in the middle has other controls afterwards, and may take the focus along. So it is
    // walked through again, and only what each walk finds wrong is a fault.
    let faults, isRedrawn = true;
    for (let walks = 0; walks < MOST_WALKS && (isRedrawn || faults.length > 0); ++walks) {
        await walkThrough(page, what, frame);
        isRedrawn = await frame.evaluate(() => window.walk.isRedrawn);
        faults = await frame.evaluate(findFaults);
    }
    assert.deepEqual(faults, [], `${what} by keyboard`);
}

async function walkThrough(page, what, frame) {
    await frame.evaluate(begin);
    let isNew = true;
    for (let stops = 0; isNew && stops < MOST_STOPS; ++stops) {
        await page.keyboard.press("Tab");
        isNew = await frame.evaluate(noteStop);
    }
    assert.ok(!isNew, `Tab never comes round ${what}`);
}
