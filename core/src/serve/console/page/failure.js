import { Failure } from "@tavro/ui/server.js";
import { errorText } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";

// What the server says to agents, in the words of people.
const WORDS = [
    [/^no clean dry run in version \d+: run it first$/,
        "This stream must be tried before its schedule starts. Ask your agent to try it, then enable the schedule."],
];

// Any other error is a fault of the page, so it also goes to the browser's log.
export function failureText(error) {
    if (!(error instanceof Failure)) console.error(error);
    const text = errorText(error);
    return WORDS.find(([pattern]) => pattern.test(text))?.[1] ?? text;
}

export function toastFailure(error) {
    toast(failureText(error), true);
}
