// What every screen works with: the way to the host, usage events, the toast and small helpers for the document.

import { Answers } from "./answers.js";
import { assistantUrl } from "./assistant.js";
import { el } from "./dom.js";
import { announce, current } from "./model.js";
import { guarded, scoped } from "./state.js";
import { dataCache } from "./storage.js";
import { errorText } from "./text.js";
import { toast } from "./toast.js";
import { visible } from "./visible.js";
import { releaseButtons, whileBusy } from "./widgets/buttons.js";

export { el };
export { listOf } from "./data-store.js";
export { dotted, errorText, pretty } from "./text.js";
export { toast };

const sessionAnswers = new Answers();
const visitAnswers = new Answers();

// Sends a command. Its answer always arrives, so this is for the commands that themselves lock, unlock or sign out.
export const invoke = guarded((name, args = {}) => window.tavro.invoke(name, args), () => current.state);

// Sends a command whose answer is dropped when the data is locked or the person signs out meanwhile.
export function ask(name, args) {
    return sessionAnswers.hold(invoke(name, args));
}

// Sends a command about the open workspace. Its answer is also dropped when that workspace is left meanwhile.
export async function askWorkspace(name, args) {
    return visitAnswers.hold(invoke(name, scoped(current.state, args)));
}

export function leaveWorkspace() {
    visitAnswers.drop();
    announce("leave");
}

export function forgetEverything() {
    sessionAnswers.drop();
    leaveWorkspace();
    dataCache.clear();
    releaseButtons();
    setShown(byId("toast"), false);
    setText(byId("toast"), "");
    announce("forget");
}

export function track(action, outcome = "ok") {
    // A lost usage event is no error.
    invoke("track_event", { action, outcome }).catch(() => {});
}

export function toastError(error) {
    toast(errorText(error), true);
}

// The click handler of a button that does one thing: it is busy meanwhile, and the outcome is toasted and tracked.
// A text that `work` gives is toasted in place of `successText`.
export function act(work, action, successText = "Done.") {
    return (event) => whileBusy(event.currentTarget, async () => {
        try {
            const answer = await work();
            if (action) track(action);
            toast(typeof answer === "string" && answer ? answer : successText);
        } catch (error) {
            if (action) track(action, "error");
            toastError(error);
        }
    });
}

export function openAddress(url) {
    return ask("open_url", { url }).catch(toastError);
}

export function askClaude(request) {
    return openAddress(assistantUrl(request));
}

// At that tab, in the open workspace.
export function openConsole(tab) {
    return askWorkspace("open_console", { tab }).catch(toastError);
}

// Words that send the person to the console.
export function consoleLink(text, tab) {
    const open = busy(() => openConsole(tab));
    return el("button", { type: "button", class: "words", role: "link", on: { click: open } }, text);
}

// Agents cannot do it.
export const scheduleWords = () =>
    [" You switch schedules on and off ", consoleLink("in the console", "connectors"), "."];

export const byId = (id) => document.getElementById(id);

// Leaves an unchanged text alone, so that a selection in it lasts and a screen reader does not repeat it.
export function setText(element, text) {
    const wanted = visible(text ?? "");
    if (element.textContent !== wanted) element.textContent = wanted;
}

export function setShown(element, shown) {
    element.toggleAttribute("hidden", !shown);
}

export function onClick(id, handler) {
    byId(id).addEventListener("click", handler);
}

// A click handler that keeps its button busy until `work` is done.
export function busy(work) {
    return (event) => whileBusy(event.currentTarget, work);
}

// Runs the handler on Enter in the field, or in any field inside it.
export function onEnter(field, handler) {
    field.addEventListener("keydown", (event) => {
        if (event.key !== "Enter" || event.isComposing || !event.target.matches("input")) return;
        // The handler may move the focus to a button, which the same key would then press.
        event.preventDefault();
        handler();
    });
}
