// The Home page: a checklist of three steps.

import { loadWorkspaces } from "../account.js";
import { copyText } from "../copy.js";
import { act, ask, busy, byId, el, errorText, invoke, listOf, openAddress, setText, track } from "../frame.js";
import { icon } from "../icons.js";
import { otherHolder, othersKeyLine, protectOffered, settingsLine } from "../lock.js";
import { current, isOnline, isShown, listen, lock, openWorkspace } from "../model.js";
import { checklist, POLL_MS, shouldPoll } from "../state.js";
import { button } from "../widgets/buttons.js";
import { card, iconTile, logoTile, mutedLine, stateLine } from "../widgets/cards.js";
import { draw } from "../widgets/draw.js";
import { withMenu } from "../widgets/menu.js";
import { showProtect } from "./protect.js";

const ONLINE_LEAD = "A few steps to make Tavro work for you. Your data stays in your workspace, encrypted.";
const ONLINE_HINT = "Download the extension, unzip it, then in your browser open the extensions page, switch on " +
    "Developer mode, press Load unpacked and choose the folder. Sign in to Tavro from the extension: it reaches " +
    "this workspace through the Tavro service.";

let shownFor = null;  // the slug
let browsersAsked = false;
let browsers = null;  // until they are answered
let pickedBrowser = null;
let browserHint = null;  // { text, tone }

function stepCard({ glyph, text, lines, ...rest }) {
    return card({ style: "step", tile: iconTile(glyph, "accent"), lines: [mutedLine(text), lines], ...rest });
}

function doneCard(glyph, title, text) {
    const action = el("span", { class: "done-mark", role: "img", "aria-label": "Done" }, icon("check"));
    return stepCard({ glyph, title, text, action });
}

function instructions(address) {
    const copy = act(() => copyText(address), "connector_address_copied", "Connector address copied.");
    const addressBox = el("div", { class: "address" },
        el("code", { class: "selectable", text: address }),
        button("Copy address", copy, { style: "primary", glyph: "copy" }));
    return el("div", { class: "instructions" },
        el("p", { text: "1. Copy this address." }),
        addressBox,
        el("p", { text: "2. In Claude, open Settings, then Connectors, then Add custom connector." }),
        el("p", { text: "3. Paste the address and choose this workspace." }),
        // This wait may last for days, and a spinner would keep the processor busy all that time.
        stateLine("Waiting for Claude…", "info", { glyph: "clock", role: "status" }));
}

function claudeStep({ connected, online, address }) {
    if (connected) {
        const way = online ? "your workspace through the Tavro service" : "this Mac while Tavro is open";
        return doneCard("sparkle", "Claude is connected", `Ask Claude about your data. It reaches ${way}.`);
    }
    track("connect_claude_step_shown");
    const text = "Add Tavro to Claude once, so Claude can reach your data.";
    return stepCard({ glyph: "sparkle", title: "Connect Claude", text, lines: instructions(address) });
}

function protectionStep({ isProtected, holder, offered, reason }) {
    if (isProtected) {
        const text = holder ? othersKeyLine(holder) : "It opens only with this Mac and your Google account.";
        return doneCard("key", "Your data is protected", text);
    }
    const offer = "Keep the key in two halves: this Mac's keychain and your Google account. Opening needs both.";
    return stepCard({
        glyph: "key",
        title: "Protect your data with your Google account",
        text: offered ? offer : reason || "Not available on this Mac right now.",
        action: button("Turn on", showProtect, { disabled: !offered }),
    });
}

// What the person has to do next, and the outcome for the usage event.
function setupResult(answer) {
    if (answer.web) return { text: ONLINE_HINT, tone: "info", outcome: "ok" };
    if (answer.connected) {
        return { text: `The extension is already connected in ${answer.browser}.`, tone: "ok", outcome: "connected" };
    }
    const text = `${answer.copied ? "The folder path is copied. " : ""}In ${answer.browser}: switch on Developer ` +
        "mode, click “Load unpacked”, press ⌘⇧G, paste the path (⌘V) and press Enter. Finder shows the folder too.";
    return { text, tone: "info", outcome: answer.opened ? "ok" : "error" };
}

async function setupBrowser(id) {
    try {
        const answer = (await ask("connect_browser", { id })) ?? {};
        browserHint = setupResult(answer);
        if (answer.web) openAddress(answer.url);
    } catch (error) {
        browserHint = { text: errorText(error), tone: "bad", outcome: "error" };
    }
    track("browser_setup", browserHint.outcome);
    update();
}

function browserControls(found, chosen) {
    const logo = (browser) => logoTile(browser.name, browser.icon, "small");
    const entry = (browser) => ({
        lead: logo(browser),
        text: browser.name,
        checked: browser === chosen,
        choose() {
            pickedBrowser = browser.id;
            update();
        },
    });
    const name = el("span", { class: "one-line", text: chosen.name });
    const picker = button([logo(chosen), name, icon("chevron-down")], null, { style: "picker" });
    const setUp = button("Set up", busy(() => setupBrowser(chosen.id)));
    return el("div", { class: "inline browser-controls" }, withMenu(picker, found.map(entry)), setUp);
}

function browserActions({ found, picked }) {
    if (!found) return stateLine("Looking for your browsers…", "wait", { role: "status" });
    if (!found.length) return stateLine("No Chromium browser found.", "info");
    return browserControls(found, found.find((browser) => browser.id === picked) ?? found[0]);
}

function browserStep(step) {
    const { hint } = step;
    const hintLine = hint && stateLine(hint.text, hint.tone, { role: hint.tone === "bad" ? "alert" : "status" });
    return stepCard({
        glyph: "browser",
        title: "Install the browser extension",
        tag: el("span", { class: "badge", text: "Optional" }),
        text: "Lets Claude learn a connector from a website you are signed in to. You can do this later.",
        lines: [browserActions(step), hintLine],
    });
}

const STEPS = { claude: claudeStep, protection: protectionStep, browser: browserStep };

function describeSteps(workspace) {
    const claude = {
        key: "claude",
        slug: workspace.slug,
        connected: checklist(workspace).claude === "connected",
        online: isOnline(),
        address: current.reply.connector_url ?? "",
    };
    const protection = {
        key: "protection",
        isProtected: Boolean(lock()?.protected),
        holder: otherHolder(current.reply),
        offered: protectOffered(lock()),
        reason: settingsLine(lock()).reason,
    };
    const browser = { key: "browser", found: browsers, picked: pickedBrowser, hint: browserHint };
    return isOnline() ? [claude, browser] : [claude, protection, browser];
}

async function findBrowsers() {
    browsersAsked = true;
    browsers = await invoke("browsers").then(listOf, () => []);
    update();
}

function update() {
    if (!isShown("home")) return;
    const workspace = openWorkspace();
    if (workspace.slug !== shownFor) track("checklist_shown");
    shownFor = workspace.slug;
    if (!browsersAsked) findBrowsers();
    if (isOnline()) setText(byId("home-lead"), ONLINE_LEAD);
    draw(byId("checklist"), describeSteps(workspace), (step) => STEPS[step.key](step));
}

function checkClaude() {
    const situation = { screen: current.screen, page: current.page, hidden: document.hidden, ws: openWorkspace() };
    // A failure is not shown, because the next check asks again.
    if (shouldPoll(situation)) loadWorkspaces().catch(() => {});
}

setInterval(checkClaude, POLL_MS);
listen("page", update);
listen("routed", update);
listen("forget", () => {
    browserHint = null;
    byId("checklist").replaceChildren();
});
