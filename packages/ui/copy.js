import { el } from "./dom.js";

// Puts the text on the clipboard. A page that came over plain http from another machine may only copy a selection.
export async function copyText(text) {
    if (navigator.clipboard) return navigator.clipboard.writeText(text);
    const field = el("textarea", { class: "sr-only" });
    field.value = text;
    document.body.append(field);
    field.select();
    const isCopied = document.execCommand("copy");
    field.remove();
    if (!isCopied) throw new Error("The browser refused to copy.");
}
