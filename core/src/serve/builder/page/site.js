// The phases of a site without an API: getting the browser ready, and the demonstration.

import { el } from "@tavro/ui/dom.js";
import { icon } from "@tavro/ui/icons.js";

import { actions, badge, button, muted, note, row, rows, section } from "./parts.js";

const NOTE_TONES = { building: "accent", review: "warn", tested: "ok", blocked: "bad" };

function loadingHelp({ folder, revealed }) {
    return [
        el("p", { text: revealed ? "The extension is in this folder, which is now open:" : "The extension is in:" }),
        el("code", { class: "folder", text: folder }),
        muted("In your browser, open chrome://extensions, turn on Developer mode, press Load unpacked and choose " +
            "this folder."),
    ];
}

function openBrowserButton(session, name) {
    const open = () => session.act("open_browser", { name, extensions: !session.state.browser?.connected });
    return button(`Open ${name}`, { disabled: session.acting }, open);
}

function companionRow(session) {
    const { connected, installed = [], can_open: canOpen } = session.state.browser ?? {};
    const install = { primary: !connected && !session.extension, disabled: session.acting };
    const status = connected ? badge("Connected", "ok") : badge("Not connected", "warn");
    return row(icon("puzzle"), "Tavro Companion", status, [
        muted("This browser extension lets Tavro see what you show it."),
        session.extension && loadingHelp(session.extension),
        actions(
            button("Install the extension", install, () => session.act("install_extension")),
            canOpen && installed.map((name) => openBrowserButton(session, name))),
    ]);
}

function siteRow(session) {
    const { domain, browser } = session.state;
    const options = { primary: browser?.connected, disabled: session.acting || !browser?.connected };
    return row(icon("globe"), "Show the site", null, [
        muted("Once the companion is connected, open the site and show what you want to bring in."),
        actions(button(`Open ${domain}`, options, () => session.act("learn_start"))),
    ]);
}

export const browserSetup = (session) => section("browser", rows([companionRow(session), siteRow(session)]));

function count(number = 0, noun) {
    return el("p", {}, el("b", { class: "count", text: String(number) }), ` ${noun}${number === 1 ? "" : "s"}`);
}

export function learnedNotes({ state }) {
    const noteRow = ({ title, status }) => row(null, title, badge(status, NOTE_TONES[status]));
    const notes = rows((state.learn?.notes ?? []).map(noteRow));
    return notes && section("notes", el("h2", { text: "What the agent understood" }), notes);
}

function cancelledNote(session) {
    const again = button("Try again", { primary: true, disabled: session.acting }, () => session.act("learn_start"));
    return note("warn", icon("alert"), el("p", { text: "The demonstration was cancelled." }), again);
}

export function demonstration(session) {
    const { learn } = session.state;
    const text = "Sign in if needed, do the thing once, then press Done in the Tavro bar on that page.";
    return section("learn",
        learn?.phase === "cancelled" ? cancelledNote(session) : note("", icon("browser"), el("p", { text })),
        el("div", { class: "inline counts" }, count(learn?.gestures, "gesture"), count(learn?.exchanges, "exchange")));
}
