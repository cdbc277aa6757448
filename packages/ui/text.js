// Texts as people read them. Pure.

// "open_invoices" reads "Open Invoices".
export function pretty(name) {
    const words = String(name ?? "").replace(/[_-]+/g, " ").trim();
    return words.replace(/(^|\s)\p{Ll}/gu, (start) => start.toUpperCase());
}

export const counted = (count, noun) => `${count} ${noun}${count === 1 ? "" : "s"}`;

// The names or e-mail addresses in what a person typed, apart by commas, semicolons or blanks.
export const namesIn = (text) => text.split(/[\s,;]+/).filter(Boolean);

const MOST_NAMED = 10;

// For a sentence: "ana@x.org, ben@x.org and 12 more".
export function someOf(names) {
    if (names.length <= MOST_NAMED + 1) return names.join(", ");
    return `${names.slice(0, MOST_NAMED).join(", ")} and ${names.length - MOST_NAMED} more`;
}

// Joins the parts of a line that are not empty.
export const dotted = (...parts) => parts.filter(Boolean).join(" · ");

// A stored time, which is in UTC, by the person's own clock: "2026-03-04 17:06". Any other text stays as it is.
export function localTime(stored) {
    const [, day, time] = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d)?)/.exec(stored ?? "") ?? [];
    if (!day) return stored ?? "";
    // Sweden writes a day as the stored times do.
    return new Date(`${day}T${time}Z`).toLocaleString("sv-SE", { dateStyle: "short", timeStyle: "short" });
}

// When a backup was made, which its file's name tells: "daily-20260304T080605123.db".
export function backupTime(name) {
    const [, ...parts] = /(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)/.exec(name) ?? [];
    return parts.length > 0 ? localTime(`${parts.slice(0, 3).join("-")} ${parts.slice(3).join(":")}`) : name;
}

// What the server words for agents, by its kind.
const PROBLEMS = {
    failed_runs: "the last runs failed (Connectors tells why)",
    partial_runs: "the last runs did not bring everything (Connectors tells why)",
    stale_sealed_tables: "tables that their connector has not filled for too long",
    objects_with_a_missing_source: "what reads a table that is gone",
    unrun_checks: "checks that never ran (your agent runs them)",
};

// A problem of the workspace's health as a person reads it: what is wrong, and the names that it concerns.
export function problemParts({ kind, text, names }) {
    const says = PROBLEMS[kind] ?? text;
    return { says: names.length > 0 ? `${says}: ` : says, names };
}

export function problemText(problem) {
    const { says, names } = problemParts(problem);
    return says + names.join(", ");
}

// The sentence of whatever was thrown: an Error, or the bare text with which the desktop's commands fail.
export function errorText(error) {
    const text = typeof error === "string" ? error : error?.message;
    return typeof text === "string" && text ? text : "Something went wrong.";
}
