// Brought in from the Tavro window. Reads the records of one tool page by page, as far as the tool's arguments lead.
// Where the server may have more records than these, the run says so and marks no row as deleted.

// The way to the list of records in an answer; null when each text of the answer is one record.
const PATH = $PATH;
// Where each record is a list of its values: the member beside the records that names their columns.
const COLUMNS = $COLUMNS;
// The tool's arguments with their defaults.
const ARGUMENTS = $ARGUMENTS;

function run(ctx) {
  let args = {}, calls = 0, pages = 0, read = 0, repeated = 0, before = null;
  for (;;) {
    const answer = ctx.mcp.call($TOOL, args);
    if (answer.isError) throw new Error(`the tool answered an error: ${textOf(answer)}`);
    const records = recordsIn(answer);
    if (!records) {
      if (read === 0 && holdsLists(answer.structured)) {
        throw new Error(`the answer has lists, but none at ${PATH?.join('.') || 'the place'} where the records stood ` +
          'when the tool was brought in: if they stand elsewhere now, bring it in again');
      }
      return ctx.moreRecords(`an answer held no list of records: ${textOf(answer)}`);
    }
    const error = errorIn(answer);
    if (error) ctx.moreRecords(`an answer tells of an error beside its records: ${textOf(error)}`);
    calls++;

    // Some servers count their pages from 1 without saying so, and some give the last page again and again.
    const first = records.length > 0 ? JSON.stringify(records[0]) : null;
    repeated = first !== null && first === before ? repeated + 1 : 0;
    if (repeated > 1) return ctx.moreRecords('the tool gives the same page again and again');
    if (repeated === 0) {
      ctx.emit(records);
      read += records.length;
      pages++;
    }
    before = first;

    const signs = signsOf(PATH && answer.structured, read, pages);
    const next = nextPage(signs, records, read, calls);
    if (!next) {
      const reason = reasonForMore(signs, records, calls);
      if (reason) ctx.moreRecords(reason);
      return;
    }
    args = next;
  }
}

function textOf({ content }) {
  const text = content.map(part => part.text || '').join(' ').trim();
  return text.length > 300 ? `${text.slice(0, 300)}…` : text || 'it gave no reason';
}

// Some servers write JSON into a text.
function opened(value) {
  if (typeof value !== 'string' || !/^\s*[[{]/.test(value)) return value;
  try { return JSON.parse(value); } catch { return value; }
}

const isObject = value => typeof value === 'object' && value !== null;

// Null where the answer has no list at its place, which is no empty list.
function recordsIn({ content, structured }) {
  if (!PATH) {
    const records = content.map(part => opened(part.text));
    const isElsewhere = records.length === 0 && structured !== null;
    return records.every(isObject) && !isElsewhere ? records.flat() : null;
  }
  if (content.length > 1 && JSON.stringify(opened(content[0].text)) === JSON.stringify(structured) &&
    content.every(part => isObject(opened(part.text)))) {
    throw new Error('the tool gives each record as a text of its own, which it did not when it was brought in: ' +
      'bring it in again');
  }
  let list = opened(structured), holder = null, isMember = false;
  for (const name of PATH) {
    holder = list;
    isMember = isObject(list) && name in list;
    list = isMember ? opened(list[name]) : null;
  }
  // Some servers leave null in the place of a record that the caller may not see. Nulls alone are no empty list.
  if (Array.isArray(list)) {
    const seen = named(list.filter(record => record !== null), COLUMNS && opened(holder[COLUMNS]));
    return seen.length > 0 || list.length === 0 ? seen : null;
  }
  return isMember && list === null ? [] : null;
}

function named(records, columns) {
  if (!Array.isArray(columns)) return records;
  const names = columns.map(column => column?.name ?? column);
  return records.map(record =>
    Array.isArray(record) ? Object.fromEntries(names.map((name, i) => [name, record[i]])) : record);
}

const ERRORS = ['error', 'errors'];

function holdsLists(value) {
  const found = opened(value);
  if (Array.isArray(found)) return found.some(isObject);
  return isObject(found) && Object.keys(found).some(name => !ERRORS.includes(name) && holdsLists(found[name]));
}

// Some servers leave out the records that they could not read, and say so beside an empty or shorter list.
function errorIn({ structured }) {
  const answer = opened(structured);
  if (!PATH || !isObject(answer)) return null;
  const errors = ERRORS.filter(name => name !== PATH[0]).map(name => answer[name]);
  const error = errors.find(value => (isObject(value) ? Object.keys(value).length > 0 : value));
  return error ? { content: [{ text: JSON.stringify(error) }] } : null;
}

// Names are compared without their spelling: nextPageToken and next_page_token are one.
const plain = name => name.toLowerCase().replace(/[^a-z0-9]/g, '');

// The simple values beside the records, each under the names that lead to it: [["paginationnextcursor", "abc"]].
function valuesBeside(value, name = '') {
  const found = opened(value);
  if (Array.isArray(found)) return [];
  if (!isObject(found)) return [[name, found]];
  return Object.entries(found).flatMap(([member, item]) => valuesBeside(item, name + plain(member)));
}

const ONWARD = /(next|cursor|continuation|next(page|offset|index|link|url|key)|(page|next|continuation)token)$/;
const BACKWARD = /prev|start|first|current|sync/;
const PAGES = /(totalpages|pagecount|numpages|lastpage|pages)$/;
const TOTAL = /(count|numfound|total(items|records|results|rows|elements|size|value)?)$/;

// Some servers write numbers and flags as texts.
const meant = value => (/^(true|false|0|[1-9]\d{0,14})$/.test(value) ? JSON.parse(value) : value);

// What an answer says of further pages: whether there are `more`, whether they have `ended`, and the `cursor` to them.
function signsOf(result, read, pages) {
  const values = valuesBeside(result), says = [];
  for (const [name, written] of values) {
    const value = meant(written);
    if (typeof value === 'boolean') {
      if (/(more|next|nextpage)$/.test(name)) says.push(value);
      if (/(islast|lastpage)$/.test(name)) says.push(!value);
      if (value ? /(truncated|partial|incomplete(results)?)$/.test(name) : /done$/.test(name)) says.push(true);
    } else if (typeof value === 'number') {
      if (PAGES.test(name)) says.push(value > pages);
      // A total that is no greater may be that of the page.
      else if (TOTAL.test(name) && value > read) says.push(true);
    }
  }
  const cursors = values.filter(([name, value]) =>
    typeof meant(value) !== 'boolean' && ONWARD.test(name) && !BACKWARD.test(name));
  // Some answers name the last record's cursor even when nothing follows it.
  const next = cursors.filter(([name]) => name.includes('next'));
  const cursor = (next.length > 0 || says.includes(false) ? next : cursors).find(([, value]) => value);
  if (cursors.length > 0) says.push(cursor !== undefined);
  const more = says.includes(true);
  return { more, ended: !more && says.length > 0, cursor };
}

const CURSOR = /(cursor|continuation|(page|next|continuation)token)$/;
const OFFSET = /^(offset|skip|startat|startindex)$/;
const PAGE = /^(page|pagenumber|pageno|pageindex)$/;
const LIMIT = new RegExp('(limit|top|topk|take|(page|batch)size|perpage|^(first|last|count|size|rows|n|k|after|before)|' +
  '(max|num)(results|items|rows|records|count)?|days|hours)$');

const argumentLike = pattern => Object.keys(ARGUMENTS).find(name => pattern.test(plain(name)));

// The arguments for the next page; null when it has none, or no argument leads to it.
function nextPage({ cursor, ended }, records, read, calls) {
  if (cursor && !/^(https?:|\/)/.test(cursor[1])) {
    const names = Object.keys(ARGUMENTS);
    const same = names.find(name => plain(name).length > 3 && cursor[0].endsWith(plain(name)));
    const name = same || argumentLike(CURSOR) || argumentLike(/^after$/);
    if (name || names.length === 0) return { [name || 'cursor']: cursor[1] };
  }
  if (ended || records.length === 0) return null;
  const offset = argumentLike(OFFSET), page = argumentLike(PAGE);
  if (offset) return { [offset]: (Number(ARGUMENTS[offset]) || 0) + read };
  return page ? { [page]: (Number(ARGUMENTS[page]) || 0) + calls } : null;
}

// Null when nothing suggests that the server has more records than were read.
function reasonForMore({ more, ended }, records, calls) {
  if (records.length === 0 && calls > 1) return null;
  if (more) return 'the answer speaks of further records, and no argument of the tool leads to them';
  // A server that pages by a cursor gives none with its last page.
  if (ended || records.length === 0 || calls > 1 || argumentLike(CURSOR)) return null;
  const limit = argumentLike(LIMIT);
  return limit ? `the tool limits its list by its argument '${limit}'` : null;
}
