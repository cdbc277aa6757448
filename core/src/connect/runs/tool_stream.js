// Brought in from the Tavro window, which has tried out how the tool gives its records. A run follows these constants,
// each written as JSON: change them where the tool has changed, or where you want other records.

// Arguments for every call, such as {"status":"open"}.
const QUERY = $QUERY;
// The members that lead to the list of records in an answer; null where each text of the answer is one record.
const PATH = $PATH;
// The `argument` that leads to the next page, and the members `at` which an answer has its value (-1 is the last
// record). Without `at` it is a number: `first`, and how many "pages" or "records" have come. Null where one answer is
// all.
const NEXT = $NEXT;
// What stands beside the records of a whole list, each member with its value, or with null for any. Another value or
// member may lead to further records, or be an error: a run then marks no row as deleted. Null lets everything pass.
const BESIDE = $BESIDE;
// What the tool says behind the last page, where it gives no empty one. Anything else there may be an error.
const END = $END;
// Arguments by which the tool may leave out records, each with the number from which on it may. A run that reads as many
// marks no row as deleted. Make it null where you know that the tool gives them all, however many there are.
const LIMIT = $LIMIT;

function run(ctx) {
  const came = { pages: 0, records: 0 }, doubt = reason => ctx.moreRecords(`${reason} in the stream's code`);
  for (let args = QUERY, before; args;) {
    const answer = ctx.mcp.call($TOOL, args), value = answer.isError ? null : contentOf(answer);
    if (answer.isError && !(came.pages > 0 && NEXT.counts)) {
      throw new Error(`the tool answered an error: ${textOf(answer)}`);
    }
    const records = answer.isError ? null : recordsIn(value);
    const page = JSON.stringify([records?.length, records?.[0], records?.at(-1)]);
    if (!records || page === before) {
      const said = records ? 'the same page again' : textOf(answer);
      if (came.pages === 0 || said !== END) {
        doubt(`an answer held no further list of records but "${said}". If the list ends so, write that text for END`);
      }
      return;
    }
    ctx.emit(records);
    came.pages++;
    came.records += records.length;

    const limits = Object.keys(LIMIT ?? {}).filter(argument => came.records >= LIMIT[argument]);
    if (limits.length > 0) {
      doubt(`the tool may leave out records by ${limits.join(', ')}. If it gives them all, however many there are, ` +
        'write null for LIMIT');
    }
    const strange = strangeBeside(value, came.records);
    if (strange) {
      doubt(`beside the records stands ${strange}. If it leads to further ones, bring the tool in again. If it tells ` +
        'of none, add it to BESIDE');
    }
    const next = nextValue(value, records, came), isLast = records.length === 0 && next === args[NEXT?.argument];
    args = next === null || isLast ? null : { ...QUERY, [NEXT.argument]: next };
    before = page;
  }
}

const THEIR_NUMBER = 'the number of records';

// Null where nothing is.
function strangeBeside(answer, count) {
  const found = besideOf(answer), names = BESIDE ? Object.keys({ ...BESIDE, ...found }) : [];
  const isUsual = (value, usual) => usual === null ||
    JSON.stringify(value) === JSON.stringify(usual === THEIR_NUMBER ? count : usual);
  const strange = names.filter(name => !isUsual(found[name], BESIDE[name])).map(name => [name, found[name] ?? null]);
  return strange.length > 0 ? JSON.stringify(Object.fromEntries(strange)).slice(0, 300) : null;
}

// The members beside the records that have a value.
const besideOf = answer => Object.fromEntries(valuesBeside(answer).filter(([, value]) => `${value ?? ''}`)
  .map(([at, value]) => [at.join('.'), value]));

// Null after the last page.
function nextValue(answer, records, came) {
  const counted = NEXT?.counts && records.length > 0 ? NEXT.first + came[NEXT.counts] : null;
  const value = NEXT?.at ? valueAt(answer, NEXT.at) : counted;
  return value ? typed(value, NEXT.type) : null;
}

const typed = (value, type) => ({ number: Number, string: String }[type] ?? (same => same))(value);

// Absent where not each text of the answer is a record. The first one passes for the whole answer then.
function recordsInTexts({ content, structured }) {
  const texts = content.map(part => opened(part.text));
  const areRecords = texts.every(isObject) && JSON.stringify(texts[0]) === JSON.stringify(structured);
  return areRecords ? texts.flat() : undefined;
}

const contentOf = answer => (PATH && answer.content.length < 2 ? undefined : recordsInTexts(answer)) ??
  answer.structured ?? (answer.content.length > 0 ? null : []);

// Null where the answer has no list at its place, which is no empty list.
function recordsIn(answer) {
  const list = valueAt(answer, PATH ?? []);
  if (PATH?.length > 0 && list === null) return [];
  // Some servers leave null in the place of a record that the caller may not see. Nulls alone are no empty list.
  const seen = Array.isArray(list) ? list.filter(record => record !== null) : [];
  if (seen.length > 0 || list?.length === 0) return seen;
  if (!valuesBeside(answer).some(([, item]) => Array.isArray(item) && isObject(item[0]))) return null;
  throw new Error(`the answer has lists, but none at ${PATH?.join('.') || 'the place'} where the records stood when ` +
    'the tool was brought in: if they stand elsewhere now, bring it in again');
}

const isObject = value => typeof value === 'object' && value !== null;

// Some servers write JSON into a text.
function opened(value) {
  if (typeof value !== 'string' || !/^\s*[[{]/.test(value)) return value;
  try { return JSON.parse(value); } catch { return value; }
}

const valueAt = (answer, path) =>
  path.reduce((value, name) => opened(name === -1 ? value?.at?.(-1) : value?.[name]), opened(answer));

// What stands beside the records, each value with the members that lead to it.
function valuesBeside(value, at = []) {
  const found = opened(value);
  if (Array.isArray(found) && at.join('.') === (PATH ?? []).join('.')) return [];
  if (!isObject(found) || Array.isArray(found)) return [[at, found]];
  return Object.keys(found).flatMap(name => valuesBeside(found[name], [...at, name]));
}

function textOf({ content }) {
  const text = content.map(part => part.text || '').join(' ').replace(/\s+/g, ' ').trim();
  return text.length > 300 ? `${text.slice(0, 300)}…` : text || 'it gave no text';
}
