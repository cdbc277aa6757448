import { Failure } from "@tavro/ui/server.js";
import { errorText } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";

// Any other error is a fault of the page, so it also goes to the browser's log.
export function failureText(error) {
    if (!(error instanceof Failure)) console.error(error);
    return errorText(error);
}

export function toastFailure(error) {
    toast(failureText(error), true);
}
