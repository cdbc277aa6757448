// States of a session as the server sends them, for the tests that decide what the page is told and when.

const API_STEPS = ["Documentation", "Authentication", "What to bring in", "Building", "Connect", "Check"];
const SITE_STEPS = ["Browser", "Show the site", "Building"];
const LOGO = "<svg xmlns='http://www.w3.org/2000/svg' viewBox='-1 -1 2 2'><circle r='1' fill='#f60'/></svg>";
const HELP = "https://docs.acme.example/keys";

// Whatever an agent or a site wrote may look like this.
const MARKUP = "<img src=x onerror=alert(1)>";

const BASE = {
    session: "0123456789ab",
    name: "Acme CRM",
    domain: "acme.example",
    docs_url: "https://docs.acme.example/api",
    logo: `data:image/svg+xml;base64,${Buffer.from(LOGO).toString("base64")}`,
    auth_methods: [
        { label: "Private app token", how_to_get_url: HELP, scopes: ["contacts.read", "deals.read"],
            how_to_get_summary: "Open Settings, then Integrations, and create a private app.",
            notes: "Only an administrator can create one." },
        { label: "OAuth app", how_to_get_url: `${HELP}/oauth`, scopes: [], notes: null,
            how_to_get_summary: `Register an application in the developer portal. ${MARKUP}` },
    ],
    entities: [
        { name: "contacts", label: "Contacts", description: "People, with their e-mail addresses and owners." },
        { name: "deals", label: "Deals", description: "Sales opportunities with their stage and amount." },
        { name: "tickets", label: "Tickets", description: MARKUP },
        { name: "notes", label: "Notes", description: "" },
    ],
    preselected: ["contacts"],
    entity_status: {},
    slots: [],
    log: ["Opened to create the connector for Acme CRM", "Documentation found (v3)", `Chosen: ${MARKUP}`],
    paused: false,
    claude_idle_s: null,
    resume_text: "Continue the connector session 0123456789ab: call connector_builder_step with session 0123456789ab.",
};

const contacts = { state: "done", table: "acme_crm_contacts", columns: 14, note: "",
    unmapped: [{ property: "avatar", reason: "an image" }] };
const deals = { state: "failed", note: "The plan does not include this endpoint." };
const todo = { state: "todo" };
const slots = [
    { name: "client_id", label: "Client ID", secret: false, filled: true, help_url: HELP },
    { name: "client_secret", label: "Client secret", secret: true, filled: false, help_url: HELP },
];
const notes = [{ title: "List the orders", status: "tested" }, { title: MARKUP, status: "thinking" }];

function stateIn(labels) {
    return (phase, step, status, more = {}) => {
        const progress = (index) => (index < step ? "done" : index === step ? "current" : "todo");
        const steps = labels.map((label, index) => ({ label, state: progress(index) }));
        return { ...BASE, phase, status_line: status, steps, ...more };
    };
}

const api = stateIn(API_STEPS);
const site = stateIn(SITE_STEPS);
const browser = (connected) => ({ connected, installed: ["Google Chrome", "Brave Browser"], can_open: true });

export const STATES = {
    docs: api("docs", 0, "Looking for the documentation of Acme CRM", { docs_url: "", logo: null }),
    auth_methods: api("auth_methods", 1, "Looking at the ways to authenticate in the documentation"),
    auth_choice: api("auth_choice", 1, "How do you want to authenticate with Acme CRM?"),
    entities: api("entities", 2, "Looking at what can be brought in", { claude_idle_s: 3 }),
    entity_choice: api("entity_choice", 2, "Choose what you want to bring in",
        { existing_streams: ["companies"], entity_status: { deals } }),
    build: api("build", 3, "Working on tickets",
        { current: "tickets", entity_status: { contacts, deals, tickets: todo, notes: todo } }),
    secrets: api("secrets", 4, "Connect: type your access", { slots, oauth_sign_in_in_window: true, paused: true }),
    refused: api("secrets", 4, "Connect: type your access", {
        slots: slots.map((slot) => ({ ...slot, filled: true })),
        verify: { status: "failed", note: "401 invalid key" },
    }),
    verify: api("verify", 5, "Checking the connection",
        { slots, entity_status: { contacts }, verify: { status: "failed", note: "The page of deals is cut off." } }),
    browser: site("browser", 0, "Get your browser ready", { browser: browser(false), docs_url: "" }),
    learn: site("learn", 1, "Show me Acme CRM once",
        { learn: { phase: "recording", gestures: 1, exchanges: 37, notes } }),
    cancelled: site("learn", 1, "Show me Acme CRM once",
        { learn: { phase: "cancelled", gestures: 0, exchanges: 0, notes: [] } }),
    site_build: site("site_build", 2, "Building the connector from what you showed", { learn: { notes } }),
    done: api("done", 6, "Done",
        { entity_status: { contacts, deals }, verify: { status: "ok", note: "120 records." } }),
};

export const answer = (value) =>
    ({ content: [{ type: "text", text: JSON.stringify(value) }], structuredContent: value });
export const refusal = (text) => ({ content: [{ type: "text", text }], isError: true });
export const OPENED = answer({ session: BASE.session });
