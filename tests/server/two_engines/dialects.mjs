// SQL that says the same in SQLite's words (`ours`) and in PostgreSQL's (`theirs`).

class Sql {
    constructor(ours, theirs) {
        Object.assign(this, { ours, theirs });
    }
}
export const either = (ours, theirs) => new Sql(ours, theirs);

// Puts the parts together in both dialects: sql`${a} = ${b}`.
export const sql = (texts, ...parts) => {
    const filled = (dialect) => String.raw({ raw: texts }, ...parts.map((part) => part[dialect] ?? part));
    return either(filled("ours"), filled("theirs"));
};
export const joined = (parts, between = ", ") => parts.reduce((all, part) => sql`${all}${between}${part}`);

export const THEIR_TYPES = { integer: "bigint", real: "float8", text: "text" };

// An expression has a type, and for SQLite an affinity: that of the column that it is, that of a CAST, or none.
export const expression = (text, type, affinity = "none") => ({ sql: text, type, affinity });
// What PostgreSQL would give another type.
export const typed = (text, type) =>
    expression(either(`${text.ours ?? text}`, `CAST(${text.theirs ?? text} AS ${THEIR_TYPES[type]})`), type);

// For SQLite, a number is less than every text that is none. So it is less than NaN for PostgreSQL.
export const AS_NUMBER = `
CREATE FUNCTION as_number(value text) RETURNS float8 LANGUAGE sql IMMUTABLE
    RETURN CASE WHEN value ~ '^[0-9]+([.][0-9]+)?$' THEN CAST(value AS float8)
                WHEN value IS NOT NULL THEN CAST('NaN' AS float8) END`;
const asNumber = (text) => `as_number(${text})`;
const asText = (text) => `CAST(${text} AS text)`;
const asItIs = (text) => text;

// SQLite compares a number with a text by their affinities. Gives the functions that convert `[left, right]` so for
// PostgreSQL, or null if the two are never equal, or if nobody knows an affinity.
export function conversions(left, right) {
    if ((left.type === "text") === (right.type === "text")) return [asItIs, asItIs];
    if (left.type === "text") return conversions(right, left)?.reverse() ?? null;
    if ([left.affinity, right.affinity].includes("unknown")) return null;
    if (left.affinity !== "none") return [asItIs, asNumber];
    return right.affinity === "text" && left.type === "integer" ? [asText, asItIs] : null;
}

// Both sides as they are compared, or null.
export function comparedSides(left, right) {
    const converts = conversions(left, right);
    return converts && [left, right].map((side, i) => either(side.sql.ours, converts[i](side.sql.theirs)));
}
