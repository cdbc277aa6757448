// What a scripted host answers: a lived-in workspace, and names that are hard to lay out.

export const LONG_NAME = "Customer success and onboarding of the northern region 2026!";
export const UNBROKEN = "w".repeat(80);
export const RECOVERY_KEY = "KQZM-7HXA-4RTD-WB2N-6YPE-C5LJ-VF";

export const OPEN = { protected: false, locked: false, availability: "available", reason: null, retry_in: 0 };
export const PROTECTED = { ...OPEN, protected: true };
export const LOCKED = { ...PROTECTED, locked: true };
export const SIGNED_OUT = { signed_in: false, email: "", pending: false, error: "" };

export const appState = () => ({
    engine: {
        available: true, running: true, port: 10000, version: "1.38.79", workspace: "default", encrypted: true, detail: "",
    },
    lock: OPEN,
    settings: { workspace: "default" },
    account: { signed_in: true, email: "maria@northwind.example", pending: false, error: "" },
    identity: { email: "maria@northwind.example", service: "https://account.tavro.example" },
    connector_url: "https://mcp.tavro.example/mcp",
    update_ready: null,
    updater: false,
});

export const workspace = (slug, name, more) => ({ slug, name, kind: "local", role: "owner", plan: "free", ...more });

export const NORTHWIND = workspace("northwind", "Northwind");
export const FINANCE = workspace("finance", "Finance", { plan: "team", domain: "northwind.example" });
export const MANY_WORKSPACES = [
    NORTHWIND,
    FINANCE,
    workspace("long", LONG_NAME, { kind: "cloud", role: "member" }),
    workspace("unbroken", UNBROKEN),
];

const refs = (kind, ...names) => names.map((name) => ({ kind, name }));

function stream(name, table, more) {
    const connections = [{ connection: "Europe", label: "Europe" }, { connection: "US_team", label: "US team" }];
    const lastRun = { last_run: "2026-11-04 09:30", last_status: "ok" };
    const schedule = { scheduled: true, every_minutes: 30 };
    return { name, table, connections, connection_in_key: true, ...schedule, ...lastRun, ...more };
}

function filled(name, connector, streamName, more) {
    const source = { connector, stream: streamName };
    return { name, kind: "table", column_count: 9, source, up: refs("connector", connector), ...more };
}

const DEAL_COLUMNS = ["id", "title", "stage", "amount", "currency", "owner", "company_id", "closed_at", "_connection"];

export const PIECES = {
    connectors: {
        connectors: [
            {
                name: "billing",
                host: "https://api.billing.example/v2",
                version: 1,
                auth: "basic",
                streams: [stream("invoices", "invoices"), stream("refunds", "refunds", { last_status: "failed" })],
                down: refs("table", "invoices", "refunds"),
            },
            {
                name: "sales_crm",
                host: "https://api.crm.example",
                version: 3,
                auth: "bearer",
                webhooks: ["deal_changed"],
                streams: [stream("deals", "crm_deals"), stream("companies", "companies", { scheduled: false })],
                down: refs("table", "crm_deals", "companies"),
            },
        ],
    },
    tables: {
        tables: [
            filled("companies", "sales_crm", "companies", { column_count: 14 }),
            filled("crm_deals", "sales_crm", "deals", {
                description: "One row for each deal, won or open.",
                down: [refs("view", "open_pipeline"), refs("question", "revenue"), refs("check", "deal_owners")].flat(),
            }),
            filled("invoices", "billing", "invoices", { column_count: 11 }),
            filled("refunds", "billing", "refunds", { column_count: 6 }),
            { name: "sales_targets", kind: "table", column_count: 4 },
            { name: "exchange_rates", kind: "table", column_count: 3 },
            { name: "team_members", kind: "table", column_count: 5 },
            { name: "open_pipeline", kind: "view", up: refs("table", "crm_deals", "companies") },
            { name: "overdue_invoices", kind: "view", up: refs("table", "invoices") },
        ],
    },
    columns: { columns: { crm_deals: DEAL_COLUMNS.map((name) => ({ name, type: "text" })) } },
    extras: {
        questions: [{
            name: "revenue",
            description: "What we won, by month and owner.",
            unit: "EUR",
            measures: ["won", "open"],
            dimensions: ["month", "owner", "stage"],
            up: refs("table", "crm_deals"),
        }],
        checks: [
            { name: "deal_owners", table: "crm_deals", severity: "warning", ok: false, violations: 12 },
            { name: "invoice_totals", table: "invoices", severity: "error", ok: true, violations: 0 },
            { name: "fresh_rates", table: "exchange_rates", severity: "error", ok: null },
        ],
    },
    status: { health: { ok: true, attention: [], last_backup: "2026-11-04 03:00" } },
    rows: { rows: 12480, rows_capped: false },
};

export const NO_PIECES = {
    connectors: { connectors: [] },
    tables: { tables: [] },
    columns: { columns: {} },
    extras: { questions: [], checks: [] },
    status: { health: { ok: true } },
};

export const HARD_NAMES = ["constructor", "__proto__", "<img src=x onerror=alert(1)>", 'a"]b', UNBROKEN, LONG_NAME];

export const HARD_PIECES = {
    connectors: { connectors: [null, { name: UNBROKEN, host: UNBROKEN, streams: [stream(UNBROKEN, UNBROKEN), {}] }] },
    tables: {
        tables: [
            ...HARD_NAMES.filter((name) => name !== UNBROKEN).map((name) => ({ name, up: null, columns: null })),
            filled(UNBROKEN, UNBROKEN, UNBROKEN, { description: UNBROKEN, down: refs("unheard_of", UNBROKEN) }),
        ],
    },
    columns: { columns: { [UNBROKEN]: [{ name: UNBROKEN }] } },
    extras: { questions: [{ name: "bare" }], checks: null },
    status: { health: { ok: false, attention: [
        { kind: "", text: "the table refunds is stale", names: [] }, { kind: "", text: UNBROKEN, names: [] },
        { kind: "", text: "changes of crm.deals could not be written back", names: [], tab: "writeback" },
    ] } },
    rows: { rows: 100000, rows_capped: true },
};

const TOKEN = { name: "api_key", label: "API key", help: "Settings, then Developers, then New key." };

function connection(code, label, more) {
    const secrets = [{ ...TOKEN, set: true }];
    return { connection: code, label, type: "bearer", connected: true, can_check: true, secrets, ...more };
}

export const CONNECTORS = [
    {
        name: "sales_crm",
        version: 3,
        host: "api.crm.example",
        docs_host: "docs.crm.example",
        connected: true,
        needs: "secrets",
        auth: "bearer",
        secrets: [{ ...TOKEN, set: true }],
        connections: [
            connection("Europe", "Europe", { default: true, state: "works", check: { ok: true } }),
            connection("US_team", "US team", { state: "refused", check: { ok: false, detail: "HTTP 401" } }),
        ],
        stream_list: [{
            name: "deals",
            table: "crm_deals",
            enabled: true,
            every_minutes: 30,
            runs: [
                { connection: "Europe", status: "failed", why: "HTTP 400: no such field", since: "2026-11-03 08:00" },
                { connection: "US_team", status: "failed", why: "HTTP 401", cause: "sign_in", since: "2026-11-02 08:00" },
            ],
        }],
    },
    {
        name: "billing",
        version: 1,
        host: "api.billing.example",
        docs_host: "docs.billing.example",
        needs: "secrets",
        auth: "basic",
        secrets: [{ name: "login", label: "Login" }, { name: "password", help: "The one you use on the website." }],
    },
    { name: "supplier_portal", version: 1, kind: "site", login_host: "portal.supplier.example", needs: "session" },
    { name: "helpdesk", label: "Helpdesk", host: "api.helpdesk.example", building: { phase: "entities" } },
];

export const SERVERS = [
    { id: "mcp_mcp_notion_com", name: "Notion", url: "https://mcp.notion.com/mcp", state: "connected" },
    { id: 2, name: "Stripe", url: "https://mcp.stripe.com", state: "needs_sign_in" },
    { id: 3, name: "tools.northwind.example", url: "https://tools.northwind.example/mcp", state: "tools_changed" },
];

const lastRun = (more) => [{ connection: "default", status: "failed", since: "2026-11-03 08:00", ...more }];

// The connector that reads the first of them.
export const SERVER_CONNECTOR = {
    name: SERVERS[0].id,
    version: 2,
    kind: "mcp",
    host: "mcp.notion.com",
    needs: "oauth",
    auth: "mcp_oauth",
    connected: true,
    has_secrets: true,
    connections: [{ connection: "default", label: "default", state: "refused", connected: true }],
    stream_list: [
        { name: "pages", table: "pages", runs: lastRun({ cause: "sign_in", why: "HTTP 401: the sign-in was refused" }) },
        { name: "people", table: "people", runs: lastRun({ cause: "unanswered", why: "request failed" }) },
    ],
};

export function extension(more) {
    const purpose = "Finds rows by what they mean, not only by their words.";
    const state = "not_installed";
    return { id: "semantic_search", name: "Search by meaning", purpose, state, available: true, ...more };
}
