// Brought in from the Tavro window, which has tried out how the tool gives its records. A run follows these constants,
// each written as JSON: change them where the tool has changed, or where you want other records.

// Arguments for every call, such as {"status":"open"}.
const QUERY = $QUERY;
// The members that lead to the list of records in an answer; null where each text of the answer is one record.
const PATH = $PATH;
// Where each record is a list of its values: the member beside the records that names their columns. Else null.
const COLUMNS = $COLUMNS;
// The `argument` that leads to the next page, and the members `at` which an answer has its value (-1 is the last
// record). Without `at` it is a number: `first`, and how many "pages" or "records" have come. Null where one answer is
// all.
const NEXT = $NEXT;
// Members that tell whether other records follow: such as have a value only then (`more`: true) or only at the end
// (false), or such as tell how many "pages" or "records" there are.
const SIGNS = $SIGNS;
// What usually stands beside the records. Anything else may be an error, or lead to further ones. Null lets all pass.
const BESIDE = $BESIDE;
// The argument by which the tool may leave out records, such as a limit or a number of days. A run then marks no row as
// deleted. Make it null where you know that the tool gives them all.
const LIMIT = $LIMIT;

function run(ctx) {
  const came = { pages: 0, records: 0 }, known = BESIDE && new Set(BESIDE);
  if (LIMIT) ctx.moreRecords(`the tool may leave out records by its argument '${LIMIT}'`);
  for (let args = QUERY, before, isTold; args;) {
    const answer = ctx.mcp.call($TOOL, args), value = answer.isError ? null : contentOf(answer);
    const records = answer.isError ? null : recordsIn(value);
    const page = JSON.stringify([records?.length, records?.[0], records?.at(-1)]), isRepeated = page === before;
    // Behind the last page some servers give an error, a sentence or that page again.
    if (isTold && (!records || isRepeated)) return;
    if (answer.isError && !(came.pages > 0 && NEXT.counts)) {
      throw new Error(`the tool answered an error: ${textOf(answer)}`);
    }
    if (!records) return ctx.moreRecords(`an answer held no list of records: ${textOf(answer)}`);
    if (isRepeated && records.length > 0) return ctx.moreRecords('the tool gives the same page again');
    ctx.emit(records);
    came.pages += records.length > 0 || came.pages === 0;
    came.records += records.length;

    const added = known && valuesBeside(value).find(([at, item]) => isFilled(item) && !known.has(at.join('.')));
    if (added) {
      const [name, text] = [added[0].join('.'), JSON.stringify(added[1]).slice(0, 200)];
      ctx.moreRecords(`\`${name}\` is new beside the records: ${text}. If it leads to further ones, bring the tool ` +
        'in again');
    }
    const sign = SIGNS.find(item => tellsOfMore(item, value, came)), next = nextValue(value, records, came);
    const isLast = next === null || (records.length === 0 && next === args[NEXT.argument]);
    if (isLast && sign) ctx.moreRecords(`\`${sign.at.join('.')}\` tells of further records, and nothing leads to them`);
    [before, isTold] = [page, SIGNS.length > 0 && !sign];
    args = isLast ? null : { ...QUERY, [NEXT.argument]: next };
  }
}

// Null after the last page.
function nextValue(answer, records, came) {
  const counted = NEXT?.counts && records.length > 0 ? NEXT.first + came[NEXT.counts] : null;
  const value = NEXT?.at ? valueAt(answer, NEXT.at) : counted;
  return isFilled(value) ? typed(value, NEXT.type) : null;
}

const typed = (value, type) => ({ number: Number, string: String }[type] ?? (same => same))(value);

function tellsOfMore({ at, more, counts }, answer, came) {
  const value = valueAt(answer, at);
  return counts ? isFilled(value) && Number(value) !== came[counts] : isFilled(value) === more;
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
  if (!valuesBeside(answer).some(([, item]) => Array.isArray(item) && isObject(item[0]))) return null;
  throw new Error(`the answer has lists, but none at ${PATH?.join('.') || 'the place'} where the records stood when ` +
    'the tool was brought in: if they stand elsewhere now, bring it in again');
}

const isObject = value => typeof value === 'object' && value !== null;

// Some servers write flags as texts.
const isFilled = value => !/^("?(|0|false|null|none)"?|\[\]|\{\})$/i.test(JSON.stringify(value) ?? '');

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
