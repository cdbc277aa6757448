// The screen between the sign-in and the list of workspaces.

import { isSignInRefused, loadWorkspaces } from "../account.js";
import { Era, sleep } from "../answers.js";
import { byId, errorText, setText } from "../frame.js";
import { current, listen } from "../model.js";
import { view } from "../state.js";

const RETRY_MS = 4000;

const waiting = new Era();
let isAsking = false;

const needsList = () => view(current.state).needsList;

function reset() {
    waiting.end();
    isAsking = false;
    setText(byId("loading-text"), "Loading…");
}

async function askUntilAnswered() {
    isAsking = true;
    while (needsList()) {
        try {
            await waiting.hold(loadWorkspaces());
        } catch (error) {
            const text = `Could not load your workspaces: ${errorText(error)} Retrying…`;
            if (!isSignInRefused(error)) setText(byId("loading-text"), text);
            await waiting.hold(sleep(RETRY_MS));
        }
    }
    reset();
}

listen("forget", reset);

export const loading = {
    update() {
        if (!isAsking && needsList()) askUntilAnswered();
    },
};
