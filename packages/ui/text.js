// Texts as people read them. Pure.

// "open_invoices" reads "Open Invoices".
export function pretty(name) {
    const words = String(name ?? "").replace(/[_-]+/g, " ").trim();
    return words.replace(/(^|\s)\p{Ll}/gu, (start) => start.toUpperCase());
}

export const counted = (count, noun) => `${count} ${noun}${count === 1 ? "" : "s"}`;

// Joins the parts of a line that are not empty.
export const dotted = (...parts) => parts.filter(Boolean).join(" · ");

// The sentence of whatever was thrown: an Error, or the bare text with which the desktop's commands fail.
export function errorText(error) {
    const text = typeof error === "string" ? error : error?.message;
    return typeof text === "string" && text ? text : "Something went wrong.";
}
