// Two people may change the same thing at once. A page is old by then: it sends only what its person changed, and says so
// when somebody else had saved first. Pure.

// What a person changed in a list, for a PATCH: {"<name>": whether the list is to have it}. Whatever they left alone is
// for the server to know.
export function listChanges(before, after) {
    const missingIn = (list) => (name) => !list.includes(name);
    const added = after.filter(missingIn(before)).map((name) => [name, true]);
    const removed = before.filter(missingIn(after)).map((name) => [name, false]);
    return Object.fromEntries([...added, ...removed]);
}

// The sentence after saving. `chosen` and `saved` hold the lists by their names; `none` is the word for an empty one.
export function savedText(name, chosen, saved, none = {}) {
    const lists = Object.keys(chosen);
    if (lists.every((list) => Object.keys(listChanges(saved[list], chosen[list])).length === 0)) return `Saved ${name}`;
    const now = lists.map((list) => `${list} ${saved[list].join(", ") || (none[list] ?? "none")}`);
    return `Saved ${name}. Somebody else had changed them too. Now: ${now.join("; ")}.`;
}
