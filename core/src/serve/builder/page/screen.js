// Draws the whole screen from a session: the frame that is always there, and the parts of the current phase.

import { el } from "@tavro/ui/dom.js";
import { icon, spinner } from "@tavro/ui/icons.js";

import { authChoice, entitiesChoice } from "./choices.js";
import { atWork, button, link, muted, note, section } from "./parts.js";
import { checkNote, closingWords, entityProgress, failedCheck } from "./progress.js";
import { secretInputs } from "./secrets.js";
import { browserSetup, demonstration, learnedNotes } from "./site.js";

const working = (task) => (session) =>
    !failedCheck(session.state) && atWork(session, `The agent is at work: ${task}.`);

const PHASES = new Map(Object.entries({
    docs: [working("it searches for the official documentation")],
    auth_methods: [working("it reads how to sign in")],
    auth_choice: [authChoice],
    entities: [working("it lists what the service offers")],
    entity_choice: [entitiesChoice],
    build: [entityProgress],
    secrets: [checkNote, secretInputs],
    verify: [working("it tries each table without storing anything"), entityProgress, checkNote, secretInputs],
    browser: [browserSetup],
    learn: [demonstration, learnedNotes],
    site_build: [working("it turns your demonstration into tables"), learnedNotes],
    done: [entityProgress, checkNote, closingWords],
}));

const STEP_WORDS = { done: "done", current: "current", todo: "to do" };

function logo({ logo: address, name }) {
    if (address?.startsWith("data:image/")) return el("img", { class: "logo", src: address, alt: "" });
    return el("span", { "class": "logo", "aria-hidden": true, "text": [...name][0]?.toUpperCase() });
}

function header(session) {
    const { state } = session;
    return el("header", {},
        logo(state),
        el("div", { class: "grow" }, el("p", { class: "name", text: state.name }), muted(state.domain)),
        link(session, "Documentation", state.docs_url));
}

function steps({ steps: all }) {
    const step = ({ label, state }) => el("li", { "class": state, "aria-current": state === "current" ? "step" : null },
        el("span", { class: "label", text: label }), el("span", { class: "sr-only", text: `: ${STEP_WORDS[state]}` }));
    return el("ol", { "class": "steps", "aria-label": "Steps" }, all.map(step));
}

function resumeNote(session) {
    return session.agentHasStopped && section("resume", note("warn", icon("clock"),
        el("p", {}, el("b", { text: "The agent has stopped." }), " This message in the chat brings it back:"),
        el("code", { text: session.state.resume_text }),
        button("Continue the session", { disabled: session.resuming }, () => session.resume())));
}

function problems({ actionProblem, hostProblem, pollProblem }) {
    const distinct = new Set([actionProblem, hostProblem, pollProblem]);
    const texts = [...distinct].filter(Boolean).map((text) => el("p", { text }));
    return texts.length > 0 && el("div", { "role": "alert", "data-key": "alert" }, note("bad", icon("alert"), texts));
}

function log({ log: lines }) {
    const list = el("ol", {}, (lines ?? []).map((text) => el("li", { text })));
    return el("section", { "class": "log", "data-key": "log" },
        el("h2", { id: "log", text: "Activity" }),
        el("div", { "role": "log", "tabindex": 0, "aria-labelledby": "log" }, list));
}

const heading = (text) => el("h1", { "id": "status", "tabindex": -1, "aria-live": "polite", text });

export function drawScreen(session) {
    const { state } = session;
    if (!state) {
        const waiting = note("", spinner(), el("p", { text: "Opening the session…" }));
        return el("main", {}, heading("Connector builder"), problems(session) || waiting);
    }
    return el("main", {},
        header(session),
        steps(state),
        heading(failedCheck(state) ? failedCheck(state).heading : state.status_line),
        resumeNote(session),
        (PHASES.get(state.phase) ?? []).map((part) => part(session)),
        problems(session),
        log(state));
}
