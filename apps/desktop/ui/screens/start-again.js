// The buttons that start an engine again that has stopped, on the screens from which Settings is out of reach.

import { act, invoke, setShown } from "../frame.js";
import { current, listen } from "../model.js";

const buttons = document.querySelectorAll("[data-start-again]");

function update() {
    const { available, running, detail } = current.reply.engine;
    for (const button of buttons) setShown(button, available && !running && Boolean(detail));
}

const startAgain = act(() => invoke("restart_engine"), "restart_engine", "Starting the engine…");

for (const button of buttons) button.addEventListener("click", startAgain);
listen("reply", update);
