// Marks the characters that nobody sees. Those that turn the direction of writing make a line of code read otherwise
// than it runs, and a name with one of the others looks like another name.

// The scripts in which a joiner changes how the letters beside it look.
const JOINED_SCRIPTS = [
    "Arabic", "Syriac", "Nko", "Mongolian", "Devanagari", "Bengali", "Gurmukhi", "Gujarati", "Oriya", "Tamil", "Telugu",
    "Kannada", "Malayalam", "Sinhala", "Khmer", "Myanmar", "Tibetan",
].map((name) => `\\p{Script=${name}}`).join("");

// A joiner or a variation selector is a part of an emoji, or stands in a word of a script that needs it.
const EMOJI = String.raw`\p{Extended_Pictographic}\p{Emoji_Modifier}?\ufe0f?`;
const STRAY_JOINER = new RegExp(`(?<![${JOINED_SCRIPTS}]\\p{M}*|${EMOJI})[\\u200c\\u200d]`, "u");
const STRAY_SELECTOR = /(?<!\p{Extended_Pictographic})[\ufe0e\ufe0f](?!\u20e3)/u;
const OTHERS = /(?![\t\n\u200c\u200d\ufe0e\ufe0f]|\r\n)[\p{Cc}\p{DI}\u2028\u2029\u2800\ufff9-\ufffb]/u;

const UNSEEN = new RegExp([STRAY_JOINER, STRAY_SELECTOR, OTHERS].map(({ source }) => source).join("|"), "gu");

const markOf = (character) => `⟨U+${character.codePointAt(0).toString(16).toUpperCase().padStart(4, "0")}⟩`;

// The text as it shows to a person.
export const visible = (text) => String(text).replace(UNSEEN, markOf);

// Asks the person, and tells whether they agree.
export const agreed = (question) => confirm(visible(question));
