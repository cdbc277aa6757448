// The page's storages. Local storage may be forbidden or full, and even naming it may throw.

import { makeCache } from "./data-store.js";

const preferences = new Map();  // what was read or stored, by key

// The stored text: null when there is none, and `unreadable` when the storage refuses.
export function stored(key, unreadable = null) {
    try {
        const text = localStorage.getItem(key);
        if (text !== null) preferences.set(key, text);
        return text;
    } catch {
        return unreadable;
    }
}

export function store(key, text) {
    preferences.set(key, text);
    try {
        // The web view skips a text that it believes stored, also when it has not yet heard of the storage's erasure.
        localStorage.removeItem(key);
        localStorage.setItem(key, text);
    } catch {
        // What the page stores is a convenience, so it goes on without.
    }
}

// The application erases the whole local storage when protection is turned on.
export function storePreferencesAgain() {
    preferences.forEach((text, key) => store(key, text));
}

function memoryStorage() {
    const texts = new Map();
    return {
        getItem: (key) => texts.get(key) ?? null,
        setItem: (key, text) => texts.set(key, text),
        removeItem: (key) => texts.delete(key),
        key: (index) => [...texts.keys()][index],
        get length() {
            return texts.size;
        },
    };
}

function diskStorage() {
    try {
        return localStorage;
    } catch {
        return memoryStorage();
    }
}

const onDisk = makeCache(diskStorage());
const inMemory = makeCache(memoryStorage());
let inUse = onDisk;

// The cache of the Data page. It looks up its storage at every use, because protection may be turned on while an
// answer is under way.
export const dataCache = {
    read: (key) => inUse.read(key),
    write: (key, value) => inUse.write(key, value),
    age: (entry) => inUse.age(entry),
    clear: () => onDisk.clear() + inMemory.clear(),
};

// The names and descriptions of protected data must not be readable on a copied disk.
export function keepCacheOffDisk(isProtected) {
    const wanted = isProtected ? inMemory : onDisk;
    if (wanted === inUse) return;
    dataCache.clear();
    inUse = wanted;
}
