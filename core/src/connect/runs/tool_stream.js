// Brought in from the Tavro window, which has tried out how the tool gives its records. A run follows these constants,
// each written as JSON: change them where the tool has changed, or where you want other records.

// Arguments for every call, such as {"status":"open"}.
const QUERY = $QUERY;
// The members that lead to the list of records in an answer; null where each text of the answer is one record.
const PATH = $PATH;
// Where each record is a list of its values: the member beside the records that names their columns.
const COLUMNS = $COLUMNS;
// What leads to the next page: an argument, and the place `at` which an answer has its value. Without one it is how
// many "pages" or "records" have come, and `first` more. `isTold` where SIGNS tell of the last page. Null where nothing
// leads on.
const NEXT = $NEXT;
// Where an answer tells whether others follow: by a value that is there then (`more`: true) or only at the end (false),
// or by how many "pages" or "records" the list has.
const SIGNS = $SIGNS;
// What stands beside the records. Anything new may lead to further ones. Null where that is known.
const BESIDE = $BESIDE;
// The argument by which the tool limits its list, where nothing tells whether others follow.
const LIMIT = $LIMIT;
// Members of an answer that tell of records which the tool could not read.
const ERRORS = ["error", "errors"];

function run(ctx) {
  const came = { pages: 0, records: 0 };
  for (let args = QUERY, before; ;) {
    const answer = ctx.mcp.call($TOOL, args);
    if (answer.isError) throw new Error(`the tool answered an error: ${textOf(answer)}`);
    const value = contentOf(answer), records = recordsIn(value);
    if (tellsOfError(value)) ctx.moreRecords(`an answer tells of an error beside its records: ${textOf(answer)}`);
    if (!records) return ctx.moreRecords(`an answer held no list of records: ${textOf(answer)}`);

    // Some tools give their last page again and again.
    const page = JSON.stringify([records.length, records[0], records.at(-1)]);
    const isRepeated = records.length > 0 && page === before;
    before = page;
    came.pages++;
    if (!isRepeated) {
      ctx.emit(records);
      came.records += records.length;
    }

    const next = nextValue(value, records, came), isStuck = isRepeated || next === args[NEXT?.argument];
    if (next === null || isStuck) {
      const reason = reasonForMore(value, records, came, isStuck);
      return reason ? ctx.moreRecords(reason) : undefined;
    }
    args = { ...QUERY, [NEXT.argument]: next };
  }
}

// Null after the last page.
function nextValue(answer, records, came) {
  if (!NEXT || (NEXT.isTold && !signOfMore(answer, came))) return null;
  if (!NEXT.at) return records.length > 0 ? NEXT.first + came[NEXT.counts] : null;
  const value = valueAt(answer, NEXT.at);
  return isFilled(value) ? ({ number: Number, string: String }[NEXT.type] ?? (same => same))(value) : null;
}

const signOfMore = (answer, came) => SIGNS.find(({ at, more, counts }) =>
  (counts ? Number(valueAt(answer, at)) > came[counts] : isFilled(valueAt(answer, at)) === more));

// Null when nothing suggests that the server has more records than were read.
function reasonForMore(answer, records, came, isStuck) {
  const sign = signOfMore(answer, came);
  if (sign) return `\`${sign.at.join('.')}\` tells of further records, and nothing leads to them`;
  if (isStuck && records.length > 0 && (NEXT.at || came.pages < 3)) return 'the tool gives the same page again';
  const known = new Set(BESIDE), isNew = ([at, value]) => isFilled(value) && !known.has(at.join('.'));
  const found = BESIDE && valuesBeside(answer).find(isNew);
  if (found) {
    return `\`${found[0].join('.')}\` stands beside the records, and did not when the tool was brought in. It may ` +
      'lead to further ones: bring the tool in again';
  }
  return LIMIT && records.length > 0 ? `the tool limits its list by its argument '${LIMIT}'` : null;
}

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
  if (seen.length > 0 || list?.length === 0) {
    const columns = COLUMNS && valueAt(answer, [...PATH.slice(0, -1), COLUMNS]);
    const named = row => Object.fromEntries(columns.map((column, i) => [column?.name ?? column, row[i]]));
    return columns ? seen.map(named) : seen;
  }
  const others = JSON.stringify(answer, (name, value) => (ERRORS.includes(name) ? null : value));
  if (!/\[\s*\{/.test(others)) return null;
  throw new Error(`the answer has lists, but none at ${PATH?.join('.') || 'the place'} where the records stood when ` +
    'the tool was brought in: if they stand elsewhere now, bring it in again');
}

const tellsOfError = answer => ERRORS.some(name => name !== PATH?.[0] && isFilled(valueAt(answer, [name])));

const isObject = value => typeof value === 'object' && value !== null;

// Some servers write flags as texts.
const isFilled = value => !/^("?(|0|false|null|none)"?|\[\]|\{\})$/i.test(JSON.stringify(value) ?? '');

// Some servers write JSON into a text.
function opened(value) {
  if (typeof value !== 'string' || !/^\s*[[{]/.test(value)) return value;
  try { return JSON.parse(value); } catch { return value; }
}

// -1 leads to the last record.
const valueAt = (answer, path) =>
  path.reduce((value, name) => opened(name === -1 ? value?.at?.(-1) : value?.[name]), answer);

// What stands beside the records, each value with the members that lead to it.
function valuesBeside(value, at = []) {
  const found = at.join('.') === (PATH ?? []).join('.') ? null : opened(value);
  if (!isObject(found) || Array.isArray(found)) return [[at, found]];
  return Object.keys(found).flatMap(name => valuesBeside(found[name], [...at, name]));
}

function textOf({ content }) {
  const text = content.map(part => part.text || '').join(' ').replace(/\s+/g, ' ').trim();
  return text.length > 300 ? `${text.slice(0, 300)}…` : text || 'it gave no text';
}
