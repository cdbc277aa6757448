// The address that opens a new chat with the person's assistant, with a request typed in.

const NEW_CHAT = "https://claude.ai/new";

export function assistantUrl(request) {
    // A text that was cut may end in half a surrogate pair, which encodeURIComponent refuses.
    return `${NEW_CHAT}?q=${encodeURIComponent(request.replace(/\p{Surrogate}/gu, "\uFFFD"))}`;
}
