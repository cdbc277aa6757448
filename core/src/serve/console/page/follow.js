import { sleep } from "@tavro/ui/answers.js";

const PAUSE_MS = 2000;

// The latest drawing of each route's answer.
const drawings = new Map();

// While something is under way that ends without the person, such as a run or a sign-in in another tab, the page asks
// how it went, and draws the tab again. A later drawing takes over.
export async function follow(space, route, shown, isUnderWay, isAwaited = space.isShown) {
    const drawing = {};
    drawings.set(route, drawing);
    while (isUnderWay) {
        await sleep(PAUSE_MS);
        if (drawings.get(route) !== drawing || !isAwaited()) return;
        const latest = await space.api.get(route).catch(() => shown);
        if (JSON.stringify(latest) !== JSON.stringify(shown)) return space.redraw();
    }
}
