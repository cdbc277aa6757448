// The Extensions page: downloadable parts, with their progress.

import { Answers } from "../answers.js";
import { ask, busy, byId, el, listOf, setText, toast, toastError, track } from "../frame.js";
import { isShown, listen, openWorkspace } from "../model.js";
import { button } from "../widgets/buttons.js";
import {
    card, iconTile, mutedLine, noticeRow, optionsButton, roundButton, stateLine, waitingButton,
} from "../widgets/cards.js";
import { draw, drawOne } from "../widgets/draw.js";
import { isMenuOpenIn } from "../widgets/menu.js";
import { answerOrWarning, hasFailed } from "./trouble.js";

const SEARCH = "semantic_search";

const list = byId("ext-list");
const answers = new Answers();
const lastStates = new Map();  // by id
const starting = new Set();  // the ids whose install has not answered yet

let extensions = null;  // until they are answered
let offerTracked = false;

function bytes(count) {
    if (count >= 1e9) return `${(count / 1e9).toFixed(1)} GB`;
    if (count >= 1e6) return `${Math.round(count / 1e6)} MB`;
    return count >= 1e3 ? `${Math.round(count / 1e3)} KB` : `${count} B`;
}

function noteState({ id, name, state, available }) {
    if (starting.has(id)) return;
    if (lastStates.get(id) === "downloading" && state === "installed") {
        track("extension_install");
        toast(`${name} is installed.`);
    }
    if (lastStates.get(id) === "downloading" && state === "failed") track("extension_install", "error");
    lastStates.set(id, state);
    if (id === SEARCH && state === "not_installed" && available && !offerTracked) {
        offerTracked = true;
        track("search_offer_shown");
    }
}

// Every action answers with the whole list.
function send(action, id) {
    return answers.newest(ask("extensions", { action, id, workspace: openWorkspace().slug }), (answer) => {
        extensions = listOf(answer?.extensions);
    });
}

async function load() {
    await answerOrWarning("extensions", send("list", null));
    update();
}

// A failure is toasted, and tracked as that of `event`.
async function change(action, id, whenDone, event) {
    try {
        await send(action, id);
        whenDone();
    } catch (error) {
        if (event) track(event, "error");
        toastError(error);
    }
    starting.delete(id);
    update();
}

function install(id) {
    track("extension_install_start");
    starting.add(id);
    update();
    return change("install", id, () => lastStates.set(id, "downloading"), "extension_install");
}

const cancel = (id) => change("cancel", id, () => {
    lastStates.set(id, "cancelling");
    track("extension_install", "cancelled");
});

const remove = (id) => change("remove", id, () => track("extension_remove"), "extension_remove");

function actionButton({ key: id, name, state, available }) {
    const click = () => install(id);
    if (state === "starting" || state === "downloading") return waitingButton("Downloading…", `Downloading ${name}`);
    if (state === "failed") return roundButton({ glyph: "refresh", title: "Try again", label: `Retry ${name}`, click });
    if (state !== "installed") {
        return roundButton({ glyph: "plus", label: `Install ${name}`, disabled: !available, click });
    }
    return optionsButton(name, { glyph: "trash", text: "Remove", choose: busy(() => remove(id)) });
}

function stateLines({ key: id, name, state, available, error }) {
    const progressText = (text) => el("p", { class: "progress-text", role: "status", text });
    if (state === "starting") return progressText("Starting the download…");
    if (state === "downloading") {
        return [
            progressText(""),
            el("div", { class: "progress", role: "progressbar", "aria-label": `Downloading ${name}` }, el("span")),
            button("Cancel download", busy(() => cancel(id)), { style: "small" }),
        ];
    }
    if (state === "failed") {
        return stateLine(`Failed: ${error || "the download did not finish."}`, "warn", { role: "alert" });
    }
    return !available && stateLine("Not available in this build yet", "info");
}

function extensionCard(extension) {
    return card({
        "data-id": extension.key,
        tile: iconTile(extension.key === SEARCH ? "search-plus" : "layers", "accent"),
        title: extension.name,
        lines: [mutedLine(extension.purpose), stateLines(extension)],
        action: actionButton(extension),
    });
}

// The progress changes in place, so that the card and its "Cancel download" stay under the pointer.
function showProgress(element, progress) {
    const bar = element.querySelector(".progress");
    if (!bar) return;
    const { done, total } = progress ?? {};
    const percent = total > 0 ? Math.min(100, Math.floor((100 * (done ?? 0)) / total)) : null;
    const text = percent === null ? "Downloading…" : `Downloading ${bytes(done ?? 0)} of ${bytes(total)}`;
    setText(element.querySelector(".progress-text"), text);
    bar.classList.toggle("indeterminate", percent === null);
    bar.firstChild.style.width = percent === null ? "" : `${percent}%`;
    if (percent === null) bar.removeAttribute("aria-valuenow");
    else bar.setAttribute("aria-valuenow", percent);
}

function describe({ id, name, purpose, state, available, error }) {
    return { key: id, name: name ?? id, purpose, state: starting.has(id) ? "starting" : state, available, error };
}

function update() {
    if (isMenuOpenIn(list)) return;
    if (!extensions && hasFailed("extensions")) return drawOne(list, null);
    if (!extensions) return drawOne(list, { text: "Loading…" }, noticeRow);
    if (!extensions.length) return drawOne(list, {}, () => el("p", { class: "card notice", text: "Nothing here yet" }));
    extensions.forEach(noteState);
    const cards = draw(list, extensions.map(describe), extensionCard);
    cards.forEach((element, index) => showProgress(element, extensions[index].progress));
}

listen("page", () => {
    if (!isShown("extensions")) return;
    offerTracked = false;
    track("extensions_open");
    if (!extensions) update();
    load();
});
listen("polled", () => isShown("extensions") && load());
listen("forget", () => {
    extensions = null;
    starting.clear();
    list.replaceChildren();
});
