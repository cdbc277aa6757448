// How every page asks the server. Whatever stands between the two, such as a proxy whose sign-in has expired, may
// answer in the server's place, and even with success.

const FOREIGN_ANSWER = "Something between this page and Tavro answered in its place, perhaps because a sign-in has " +
    "expired. Nothing is known to have changed. Load the page again.";

// The server's frame puts this header on every success.
const MARK = "X-Tavro-Answer";

const isMarked = (answer, headers) => headers.has(MARK);

// What the server or the page refuses, as a sentence for the person. `status` and `answer` are those of the server, if
// it gave any.
export class Failure extends Error {
    constructor(message, status, answer) {
        super(message);
        this.status = status;
        this.answer = answer;
    }
}

const isObject = (value) => typeof value === "object" && value !== null;

// Gives the JSON object of the server's answer; nothing else is one. `silence` and `refusal` replace the sentences for
// a server that does not answer, and for one that refuses without a reason. `isGenuine` is for a service that does not
// mark its answers, and judges by what the answer holds.
export async function askServer(address, request, { silence, refusal, isGenuine = isMarked } = {}) {
    const response = await fetch(address, request).catch((error) => {
        throw new Failure(silence ?? `The server does not answer: ${error.message}`);
    });
    const answer = await response.json().catch(() => null);
    if (!response.ok) {
        const text = answer?.error || (refusal ?? `HTTP ${response.status}`);
        throw new Failure(text, response.status, answer);
    }
    if (!isObject(answer) || !isGenuine(answer, response.headers)) throw new Failure(FOREIGN_ANSWER);
    return answer;
}
