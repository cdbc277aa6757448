// What all screens share, and the topics through which they hear of changes without knowing each other:
//
//   reply       a new answer of `get_state` is in `current.reply`
//   polled      a round of the state poll has ended, with or without an answer
//   route       something changed that decides which screen shows
//   routed      that is decided again: the page that shows brings itself up to date
//   page        the shell turned to `current.page`, or shows it again
//   retry       something that the page asked for had failed: ask again
//   leave       the open workspace is left: drop what belongs to it
//   forget      the data was locked or the person signed out: drop all that was drawn and typed (follows `leave`)
//   servers     the company servers changed, or the attempt to connect one
//   connectors  the connectors that an agent made changed, or their icons
//   data        the pieces of the Data page changed

import { initial, reduce, view } from "./state.js";
import { store, stored } from "./storage.js";

const LAST_WORKSPACE = "tavro.last_workspace";

export const current = {
    state: initial(stored(LAST_WORKSPACE)),
    reply: null,
    screen: null,  // the one that shows: a key of SCREENS in app.js
    page: "home",
    flow: null,  // "protect" or "recovery" while the person is in one of these screens
};

const listeners = [];

export function listen(topic, listener) {
    listeners.push({ topic, listener });
}

export function announce(topic) {
    for (const entry of listeners) if (entry.topic === topic) entry.listener();
}

// Passes an event of state.js through the window's state.
export function feed(event) {
    const before = current.state;
    current.state = reduce(before, event);
    if (current.state.last !== before.last) store(LAST_WORKSPACE, current.state.last);
    if (current.state !== before) announce("route");
}

export const lock = () => current.reply?.lock ?? null;
export const account = () => current.reply?.account ?? null;
export const isOnline = () => current.reply?.platform === "web";
export const isShown = (page) => current.screen === "shell" && current.page === page;

// The row of the open workspace; undefined when none is open.
export function openWorkspace() {
    const { list, workspace } = view(current.state);
    return list.find((row) => row.slug === workspace);
}
