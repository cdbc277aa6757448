// Keeps the page's own files, so that the installed web application opens at once and without a network. Calls to
// the service, sign-ins and data never pass through it.

const CACHE = "tavro-app-v1";

const inFolder = (folder, names) => names.map((name) => `${folder}/${name}`);

// Each new file of the page joins this list. (tests/window/online.test.mjs)
const FILES = [
    "./", "index.html", "manifest.webmanifest", "tavro.css", "style.css", "bridge.js", "app.js",
    "account.js", "aim.js", "answers.js", "assistant.js", "connection.js", "connections.js", "copy.js",
    "data-facts.js", "data-store.js", "dom.js", "frame.js", "icons.js", "lock.js", "mcp-state.js", "model.js", "modes.js",
    "redraw.js", "server.js", "state.js", "storage.js", "text.js", "toast.js", "visible.js",
    ...inFolder("screens", [
        "account-chip.js", "agent-connectors.js", "chooser.js", "connect-banner.js", "connection-form.js",
        "connection-sheet.js", "connectors.js", "data-cards.js", "data-details.js", "data-pieces.js", "data.js",
        "extensions.js", "home.js", "left-to-person.js", "loading.js", "new-workspace.js", "onboarding.js",
        "protect.js", "server-cards.js", "servers.js", "settings.js", "shell.js", "sign-in.js", "start-again.js",
        "trouble.js", "unlock.js",
    ]),
    ...inFolder("widgets", ["buttons.js", "cards.js", "draw.js", "menu.js", "sheet.js"]),
    ...inFolder("styles", ["components.css", "data.css", "gates.css"]),
    ...inFolder("icons", ["icon-192.png", "icon-512.png", "icon-maskable-512.png", "apple-touch-icon.png"]),
    ...inFolder("logos", ["amplitude.svg", "granola.svg", "notion.svg", "posthog.svg", "stripe.svg", "supabase.svg"]),
];

async function install() {
    const cache = await caches.open(CACHE);
    await cache.addAll(FILES);
    await self.skipWaiting();
}

async function activate() {
    const others = (await caches.keys()).filter((name) => name !== CACHE);
    await Promise.all(others.map((name) => caches.delete(name)));
    await self.clients.claim();
}

async function keep(request, response) {
    const cache = await caches.open(CACHE);
    await cache.put(request, response);
}

async function networkFirst(event) {
    const { request } = event;
    try {
        const response = await fetch(request);
        if (response.ok) event.waitUntil(keep(request, response.clone()));
        return response;
    } catch {
        return (await caches.match(request)) ?? caches.match("index.html");
    }
}

function isPageFile(request) {
    const { origin, pathname } = new URL(request.url);
    return request.method === "GET" && origin === self.location.origin && pathname.startsWith("/app/");
}

self.addEventListener("install", (event) => event.waitUntil(install()));
self.addEventListener("activate", (event) => event.waitUntil(activate()));
self.addEventListener("fetch", (event) => {
    if (isPageFile(event.request)) event.respondWith(networkFirst(event));
});
