// Which workspace and which tab the page shows, as the browser's history keeps them. "Back" leads to the place before,
// and a reload to the same one. An address may name the first place: /console#place=<workspace>/<tab>

const isPlace = (state) => typeof state?.tab === "string";

const [, workspace, tab] = /^#place=([a-z0-9_-]+)\/([a-z]+)$/.exec(location.hash) ?? [];
if (tab) history.replaceState({ workspace, tab }, "", location.pathname + location.search);

export function currentPlace() {
    return isPlace(history.state) ? history.state : { workspace: "", tab: null };
}

export function enterPlace(workspace, tab) {
    const { workspace: known, tab: shown } = currentPlace();
    if (workspace === known && tab === shown) return;
    // The page's first place is no step to go back from.
    if (shown === null) history.replaceState({ workspace, tab }, "");
    else history.pushState({ workspace, tab }, "");
}

export function onReturn(follow) {
    window.addEventListener("popstate", ({ state }) => isPlace(state) && follow(state));
}
