// A sign-in that waits for a person who must open its page themselves, since no browser could be opened. The screens
// that begin one have a button that copies the address.

import { copyText } from "../copy.js";
import { act, setShown } from "../frame.js";
import { account, listen, lock } from "../model.js";

export const NO_BROWSER = "No browser could be opened.";

const buttons = document.querySelectorAll("[data-copy-sign-in]");

const address = () => account()?.open_in_browser ?? lock()?.open_in_browser;

// What to do about the sign-in that is under way.
export function signInLine(whereBrowserOpens) {
    if (!address()) return whereBrowserOpens;
    return `${NO_BROWSER} Copy the address of the sign-in, and open it in one on this computer.`;
}

export const isLeftToPerson = () => Boolean(address());

const copyAddress = act(() => copyText(address()), null, "Address copied.");

for (const button of buttons) button.addEventListener("click", copyAddress);
listen("reply", () => {
    for (const button of buttons) setShown(button, isLeftToPerson());
});
