// The places where a workspace can live, and the calls that create one. Nothing here draws or sends.

export const MODES = [
    {
        id: "local",
        title: "On this Mac",
        text: "Your data stays on this Mac, encrypted. Claude reaches it while the app is open. Free.",
        tag: null,
        available: true,
    },
    {
        id: "cloud",
        title: "In the cloud",
        text: "Your workspace runs at Tavro, also while this Mac is off.",
        tag: "Cloud plan",
        available: false,
    },
    {
        id: "self_hosted",
        title: "On your own server",
        text: "Your workspace runs on a server of your company.",
        tag: "Team plan",
        available: false,
    },
];

export const LOCKED_PANEL = {
    title: "Cloud or Team plan",
    text: "",
    contact: "Contact us",
    back: "Keep it on this Mac",
};

export const INVITE_LOCKED = { title: "Invite a teammate", text: "", contact: "Contact us" };

export const NAME_MAX = 60;

// The trimmed name, or null when it is empty or too long.
export function cleanName(name) {
    const trimmed = String(name ?? "").trim();
    const length = [...trimmed].length;
    return length >= 1 && length <= NAME_MAX ? trimmed : null;
}

export function mode(id) {
    return MODES.find((place) => place.id === id) ?? null;
}

// What picking a place does: `select` it, or open the `panel` that says how to get it.
export function choose(id) {
    const place = mode(id);
    if (!place) return { select: null, panel: null };
    return place.available ? { select: id, panel: null } : { select: null, panel: id };
}

// The calls that create a workspace, or null. The caller replaces "$slug" by the slug of the first call's answer.
export function createPlan(name, id) {
    const cleaned = cleanName(name);
    if (!cleaned || !mode(id)?.available) return null;
    const body = { name: cleaned, kind: "local" };
    return [
        { command: "workspace_api", args: { method: "POST", path: "/workspaces", body } },
        { command: "local_space", args: { slug: "$slug" } },
    ];
}
