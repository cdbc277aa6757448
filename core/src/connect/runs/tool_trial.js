// Tries out how a remote tool gives its records, and hands over the constants for its stream. The stream's own code
// stands above, with its constants as variables, so that a trial reads as a run will. No name decides anything, but for
// those of the usual cursor and key.

const MOST_CALLS = 40, MOST_PAGES = 4, MOST_COMPARED = 100, USUAL_MAXIMUM = 1000;

const read = run, answers = new Map();
let host, properties, haveIds, whole, calls = 0;

run = ctx => {
  const given = JSON.parse(ctx.params), stored = storedConstants(given.code), query = stored.QUERY ?? {};
  [host, $TOOL, properties, PATH] = [ctx, given.tool, given.properties, []];
  const answer = ctx.mcp.call($TOOL, query);
  answers.set(JSON.stringify(query), answer);
  if (answer.isError) return { refusal: `the tool answered an error: ${textOf(answer)}` };

  const lists = listsIn(contentOf(answer)), areTexts = answer.content.length > 1 && recordsInTexts(answer);
  const longest = lists.reduce((best, list) => (best?.count >= list.count ? best : list), null);
  const place = fits(stored, answer) ? stored : areTexts ? { PATH: null } : longest;
  if (!place) {
    return { refusal: `this tool's answer has no list of records, or an empty one (${textOf(answer)}): ask your ` +
      'agent to write a stream for it' };
  }
  PATH = place.PATH;
  // An empty list tells nothing of its pages. Earlier releases judged by names, and had no END.
  const isKept = stored.END !== undefined && (recordsIn(contentOf(answer)).length === 0 ||
    tryOut(stored.NEXT, query, stored).isClean);
  const { QUERY: args, NEXT, BESIDE, END, LIMIT } = isKept ? { ...stored, QUERY: query } : settlePages(query);
  const others = lists.filter(list => PATH && `${list.PATH}` !== `${PATH}`);
  return { constants: { QUERY: args, PATH, NEXT, BESIDE, END, LIMIT, TOOL: $TOOL },
           others: others.map(list => `${list.PATH.join('.')} (${list.count})`) };
};

// A person or an agent may have changed them.
function storedConstants(code) {
  const found = {};
  for (const [, name, value] of code.matchAll(/^const ([A-Z]+) = (.*);$/gm)) {
    try { found[name] = JSON.parse(value); } catch { /* what is no JSON is settled anew */ }
  }
  return found;
}

// ---- where the records stand

function fits(stored, answer) {
  PATH = stored.PATH;
  try { return PATH !== undefined && recordsIn(contentOf(answer)) !== null; } catch { return false; }
}

// The lists that stand in no other one.
function listsIn(value, path = []) {
  const found = opened(value);
  if (!isObject(found)) return [];
  if (!Array.isArray(found)) return Object.keys(found).flatMap(name => listsIn(found[name], [...path, name]));
  const count = found.filter(isObject).length;
  return count > 0 ? [{ PATH: path, count }] : [];
}

// ---- how its pages go on

function settlePages(query) {
  const ids = (recordsIn(tryOut(null, query).pages[0]) ?? []).map(({ id }) => id);
  haveIds = new Set(ids).size === ids.length;
  whole = tryOut(null, query);
  const parts = Object.keys(properties).filter(takesNumbers).flatMap(argument => partBy(argument, query));
  const found = findWay(parts, query), more = found ? null : withHigherLimit(parts, query);
  if (more) return settlePages(more);

  const { NEXT, BESIDE, most } = found ?? doWithoutWay(query, parts);
  const limits = Object.keys(properties).filter(name => !(name in query) || parts.some(part => part.argument === name))
    .map(argument => [argument, most[argument] ?? (isFilter(argument, query) ? Infinity : 0)])
    .filter(([, count]) => count < Infinity);
  return { QUERY: query, NEXT, BESIDE, END: null, LIMIT: limits.length > 0 ? Object.fromEntries(limits) : null };
}

// Undefined where the tool has no limit, or takes none of these. Nor may a later answer be too large for a run.
function withHigherLimit(parts, query) {
  const limit = parts.find(({ argument }) => !(argument in query));
  const size = JSON.stringify(whole.pages[0]).length / whole.count;
  const higher = limit ? [maximumOf(limit.argument) ?? USUAL_MAXIMUM, 100].filter(most => most * size < 1e6) : [];
  return higher.map(most => ({ ...query, [limit.argument]: most })).find(args => {
    const found = tryOut(null, args);
    return found.count >= whole.count && isInOrder(found);
  });
}

// Some schemas name the largest of all numbers, which says nothing.
const maximumOf = argument =>
  formsOf(argument).map(({ maximum }) => maximum).find(most => most <= USUAL_MAXIMUM) ?? null;

// A filter says what the list is about, and no record fits an odd value. What may cut the list gives some for the least
// value or for the greatest: a limit, a page, a bound of time. So does a day or a year for today, if it is this one
// unless another is given.
function isFilter(argument, query) {
  const now = new Date().toISOString();
  const odd = takesNumbers(argument) ? [0, 1, parseInt(now), 2 ** 31 - 1] :
    ['0001-01-01T00:00:00Z', now.slice(0, 10), '9999-12-31T23:59:59Z'];
  return isChoice(argument) || (whole.count > 1 &&
    odd.every(value => lengthOf(tryOut(null, { ...query, [argument]: value }).pages[0]) === 0));
}

// A flag, or one of a few given values.
const isChoice = argument => kindOf(argument) === 'boolean' || formsOf(argument).some(form => form.enum);

// A part of the list shows the way on where a usual page has all records, and what else tells of the others.
function partBy(argument, query) {
  const few = Math.max(Math.min(2, whole.count - 1), ...formsOf(argument).map(({ minimum = 1 }) => minimum));
  const args = { ...query, [argument]: few }, part = tryOut(null, args);
  return part.count === few && few < whole.count && isInOrder(part) ? [{ argument, args }] : [];
}

function findWay(parts, query) {
  for (const { args } of parts.length > 0 ? parts : [{ args: query }]) {
    const way = waysOn(args).find(next => leadsOn(next, args));
    if (way) {
      // What stands beside these records tells of no others. Behind them may stand an error.
      const pages = [args, query].flatMap(start => tryOut(way, start).pages);
      const names = pages.filter(page => lengthOf(page) > 0).flatMap(page => Object.keys(besideOf(page)));
      const harmless = [way, ...parts.filter(part => leadsOn(way, part.args))];
      return { NEXT: way, BESIDE: Object.fromEntries(names.map(name => [name, null])),
               most: Object.fromEntries(harmless.map(({ argument }) => [argument, Infinity])) };
    }
  }
  return null;
}

const lengthOf = page => valueAt(page, PATH ?? [])?.length;

function leadsOn(next, args) {
  const found = tryOut(next, args), last = found.pages.at(-1);
  // A filter that the answer repeats may bring others too, but not all, or some again.
  const isAll = found.pages.length > MOST_PAGES || found.count >= whole.count;
  // The run doubts an error behind the last numbered page, and a cursor that leads from an empty page to another.
  const isOver = found.isClean || (last === null ? next.counts : lengthOf(last) === 0);
  return found.count > tryOut(null, args).count && isAll && isOver && isInOrder(found) && isNoFilter(next, args, found);
}

// The number of a floor or the id of a parent brings other records, too. But pages have one size, and what leads behind
// the first record leads to the second.
function isNoFilter({ argument, counts, first, at = [], type }, args, { pages }) {
  if (counts === 'pages') return pages.slice(1, -2).every(page => lengthOf(page) === lengthOf(pages[0]));
  if (!counts && !at.includes(-1)) return true;
  const behind = counts ? first + 1 : valueAt(pages[0], at.map(name => (name === -1 ? 0 : name)));
  return tryOut(null, { ...args, [argument]: typed(behind, type) }).texts[0] === whole.texts[1];
}

const isInOrder = ({ texts }) => new Set(texts).size === texts.length &&
  texts.every((text, i) => i >= whole.texts.length || text === whole.texts[i]);

// Without a way on, a list is whole where it is shorter than its limit, and what stands beside it tells of no others.
// Else only their number explains itself. The usual cursor may show later.
function doWithoutWay(query, parts) {
  const [page] = whole.pages, { count } = whole;
  const usual = ['next_cursor', 'nextCursor'].find(name => page?.[name] === null) ?? 'nextCursor';
  const NEXT = page?.[usual] ? null : { argument: 'cursor', at: [usual], type: 'any' };
  // A server may give fewer records than it is asked for, but not than its schema names.
  const limitOf = (argument, { default: usual = 0 } = properties[argument]) =>
    Math.min(query[argument] ?? usual, Math.max(usual, maximumOf(argument)));
  const limits = parts.map(({ argument }) => [argument, limitOf(argument)]).filter(([argument, most]) =>
    count > 3 && count < most && tryOut(null, { ...query, [argument]: count - 1 }).count === count - 1);
  const beside = Object.entries(besideOf(page)).map(([name, value]) => [name, value === count ? THEIR_NUMBER : value])
    .filter(([, value]) => limits.length > 0 || value === THEIR_NUMBER);
  return { NEXT, BESIDE: Object.fromEntries([...beside, ...(NEXT ? [[usual, null]] : [])]),
           most: Object.fromEntries([...limits, [NEXT?.argument, Infinity]]) };
}

// What may lead to the next page: a number, a value of the answer, or the last record's id. Where several do, because
// the ids count the records, the first one passes over none.
function waysOn(args) {
  const [page] = tryOut(null, args).pages, names = Object.keys(recordsIn(page).at(-1) ?? {});
  const id = names.find(name => name === 'id') ?? names.find(name => /id/i.test(name)) ?? names[0];
  const valuesOf = kind => valuesBeside(page).filter(([, value]) => value && typeof value === kind).map(([at]) => at);
  const places = [...valuesOf('string'), [...(PATH ?? []), -1, id], ...valuesOf('number')].map(at => ({ at }));
  const numbers = ['pages', 'records'].flatMap(counts => [{ counts, first: 0 }, { counts, first: 1 }]);
  // Some servers take the usual cursor without declaring it.
  const free = Object.keys({ cursor: null, ...properties }).filter(name => !(name in args || isChoice(name)));
  return [...numbers, ...places].flatMap(way => free.map(argument => ({ argument, ...way, type: kindOf(argument) })))
    .filter(({ argument, at, type }) => (at ? !Number.isNaN(typed(valueAt(page, at), type)) : takesNumbers(argument)));
}

// An argument may have several forms, such as a number or null.
const formsOf = argument => [properties[argument] ?? { type: 'any' }].flatMap(form => [form, ...(form.anyOf ?? [])]);

// "number", "string" or another kind; undefined where any value may do.
const kindOf = argument => formsOf(argument).flatMap(({ type }) => type).find(kind => kind && kind !== 'null')
  ?.replace('integer', 'number');

const takesNumbers = argument => ['number', undefined].includes(kindOf(argument));

// The first pages that a run would read, and some of their records as texts. `isClean` where it has no doubt so far.
function tryOut(next, query, { BESIDE: beside = null, END: end = null, LIMIT: limit = null } = {}) {
  [NEXT, QUERY, BESIDE, END, LIMIT] = [next, query, beside, end, limit];
  const found = { texts: [], count: 0, pages: [], isClean: true };
  const emit = records => {
    found.count += records.length;
    // A record may have other values each time, such as a link that soon ends.
    const same = records.slice(0, MOST_COMPARED).map(record => (haveIds ? record.id : null) ?? record);
    found.texts.push(...same.map(value => JSON.stringify(value)));
  };
  const call = (tool, args) => {
    const answer = found.pages.length < MOST_PAGES ? answerTo(args) : null;
    found.pages.push(answer && contentOf(answer));
    return answer;
  };
  try {
    read({ mcp: { call }, emit, moreRecords: () => { found.isClean = false; } });
  } catch { found.isClean &&= found.pages.length > MOST_PAGES; }
  return found;
}

// Null for a call that the server refuses. A long page is not kept, since a few of them would fill the memory.
function answerTo(args) {
  const key = JSON.stringify(args);
  if (answers.has(key) || calls === MOST_CALLS) return answers.get(key) ?? null;
  calls++;
  let answer = null;
  try { answer = host.mcp.call($TOOL, args); } catch { /* it takes no such arguments */ }
  if (!answer || !(lengthOf(contentOf(answer)) > MOST_COMPARED)) answers.set(key, answer);
  return answer;
}
