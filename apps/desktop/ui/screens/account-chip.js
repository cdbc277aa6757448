// Who is signed in, shown on the screens that have no sidebar.

import { person, signOut } from "../account.js";
import { busy, byId, onClick, setShown, setText } from "../frame.js";
import { current } from "../model.js";
import { logoTile } from "../widgets/cards.js";
import { drawOne } from "../widgets/draw.js";

const SCREENS_WITH_CHIP = ["loading", "choose", "onboarding"];

function avatar({ who, picture }) {
    return logoTile(who, picture.startsWith("https://") ? picture : null, "avatar");
}

export function drawChip() {
    const shown = current.state.signedIn && SCREENS_WITH_CHIP.includes(current.screen);
    const { who, email, how, picture } = shown ? person() : {};
    setShown(byId("account-chip"), shown);
    drawOne(byId("acc-avatar"), shown && { who, picture }, avatar);
    setText(byId("acc-name"), who);
    setText(byId("acc-mail"), email);
    setText(byId("acc-how"), how);
}

onClick("b-chip-out", busy(signOut));
