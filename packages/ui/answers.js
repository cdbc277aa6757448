// Keeps answers that come late from doing harm. Nothing here draws or sends.

// The answers that belong together: those to a question that is asked again and again, or those of one sign-in, one
// visit of a workspace, one attempt to connect.
export class Answers {
    #asked = 0;
    #oldest = 0;  // the first asking whose answer still counts

    // Drops the answers that are under way, because what they belong to is over.
    drop() {
        this.#oldest = this.#asked + 1;
    }

    // Passes the answer to `use`, unless it was dropped or the answer to a later asking was used already.
    async newest(promise, use) {
        const turn = ++this.#asked;
        const answer = await promise;
        if (turn < this.#oldest) return;
        this.#oldest = turn;
        await use(answer);
    }

    // Settles as the promise does, but never once the answer was dropped: the code that awaits it just does not go on.
    // Whoever drops answers therefore also resets what that code would have, such as a busy button.
    hold(promise) {
        const turn = ++this.#asked;
        return new Promise((resolve, reject) => {
            const whileItCounts = (settle) => (result) => turn >= this.#oldest && settle(result);
            promise.then(whileItCounts(resolve), whileItCounts(reject));
        });
    }
}

export function sleep(milliseconds) {
    return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
