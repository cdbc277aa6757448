import { Failure } from "@tavro/ui/server.js";
import { errorText } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";

// In place of the server's own sentence, which is for agents.
const NEEDS_TRIAL =
    "This stream must be tried before its schedule starts. Ask your agent to try it, then enable the schedule.";

// Any other error is a fault of the page, so it also goes to the browser's log.
export function failureText(error) {
    if (!(error instanceof Failure)) console.error(error);
    return error.answer?.needs_trial ? NEEDS_TRIAL : errorText(error);
}

export function toastFailure(error) {
    toast(failureText(error), true);
}
