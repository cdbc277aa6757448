// The screen between the sign-in and the list of workspaces.

import { loadWorkspaces, SignInRefused } from "../account.js";
import { Answers, sleep } from "../answers.js";
import { byId, errorText, setText } from "../frame.js";
import { current, listen } from "../model.js";
import { view } from "../state.js";

const RETRY_MS = 4000;

const answers = new Answers();
let isAsking = false;

const needsList = () => view(current.state).needsList;

// An engine that starts may wait for the keyring's password, or work for minutes.
const drawStart = () => setText(byId("loading-text"), current.reply?.engine?.work || "Loading…");

function reset() {
    answers.drop();
    isAsking = false;
    drawStart();
}

async function askUntilAnswered() {
    isAsking = true;
    while (needsList()) {
        try {
            await answers.hold(loadWorkspaces());
        } catch (error) {
            const reason = errorText(error).replace(/[^.!?…]$/, "$&.");
            const text = `Could not load your workspaces: ${reason} Retrying…`;
            if (!(error instanceof SignInRefused)) setText(byId("loading-text"), text);
            await answers.hold(sleep(RETRY_MS));
        }
    }
    reset();
}

listen("forget", reset);

export const loading = {
    update() {
        if (!isAsking) drawStart();
        if (!isAsking && needsList()) askUntilAnswered();
    },
};
