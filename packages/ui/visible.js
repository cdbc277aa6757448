// Marks the characters that nobody sees. Those that turn the direction of writing make a line of code read otherwise
// than it runs, and a name with one of the others looks like another name.

// A joiner or a variation selector is a part of an emoji, or stands in a word of a script such as Arabic.
const STRAY_JOINER = /(?<!\p{Lo}\p{M}*|\p{Extended_Pictographic}\p{Emoji_Modifier}?\ufe0f?)[\u200c\u200d]/u;
const STRAY_SELECTOR = /(?<!\p{Extended_Pictographic})[\ufe0e\ufe0f](?!\u20e3)/u;
const OTHERS = /(?![\t\n\u200c\u200d\ufe0e\ufe0f]|\r\n)[\p{Cc}\p{DI}\u2028\u2029\u2800\ufff9-\ufffb]/u;

const UNSEEN = new RegExp([STRAY_JOINER, STRAY_SELECTOR, OTHERS].map(({ source }) => source).join("|"), "gu");

const markOf = (character) => `⟨U+${character.codePointAt(0).toString(16).toUpperCase().padStart(4, "0")}⟩`;

// The text as it shows to a person.
export const visible = (text) => String(text).replace(UNSEEN, markOf);

// Asks the person, and tells whether they agree.
export const agreed = (question) => confirm(visible(question));
