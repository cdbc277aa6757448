import { errorText } from "@tavro/ui/text.js";
import { toast } from "@tavro/ui/toast.js";

// What the server or the page refuses, as a sentence for the person. `status` is that of the server's answer.
export class Failure extends Error {
    constructor(message, status) {
        super(message);
        this.status = status;
    }
}

// Any other error is a fault of the page, so it also goes to the browser's log.
export function failureText(error) {
    if (!(error instanceof Failure)) console.error(error);
    return errorText(error);
}

export function toastFailure(error) {
    toast(failureText(error), true);
}
