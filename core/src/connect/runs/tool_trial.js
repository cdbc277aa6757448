// Tries out how a remote tool gives its records, and hands over the constants for its stream. The stream's own code
// stands above, with its constants as variables, so that a trial reads as a run will. What a thing is called decides
// only what is tried first, and what makes a run doubt that it has read the whole list.

const MOST_CALLS = 40, MOST_PAGES = 4, MOST_COMPARED = 100;

const read = run, answers = new Map();
let host, properties, calls = 0;

run = ctx => {
  const given = JSON.parse(ctx.params), stored = storedConstants(given.code), query = stored.QUERY ?? {};
  // A server that declares no arguments may take the usual one.
  properties = Object.keys(given.properties).length > 0 ? given.properties : { cursor: { type: 'any' } };
  [host, $TOOL, PATH] = [ctx, given.tool, []];
  const answer = ctx.mcp.call($TOOL, query);
  answers.set(JSON.stringify(query), answer);
  if (answer.isError) return { refusal: `the tool answered an error: ${textOf(answer)}` };

  const lists = listsIn(contentOf(answer)), place = fits(stored, answer) ? stored : placeIn(answer, lists);
  if (!place) {
    return { refusal: `this tool's answer has no list of records, or an empty one (${textOf(answer)}): ask your ` +
      'agent to write a stream for it' };
  }
  [PATH, COLUMNS] = [place.PATH, place.COLUMNS ?? null];
  const { NEXT, SIGNS, BESIDE, LIMIT } = isKept(stored, answer) ? stored : settlePages(query);
  const others = lists.filter(list => PATH && list.PATH.join('.') !== PATH.join('.'));
  return { constants: { QUERY: query, PATH, COLUMNS, NEXT, SIGNS, BESIDE, LIMIT, TOOL: $TOOL },
           others: others.map(list => `${list.PATH.join('.')} (${list.count})`) };
};

// A person or an agent may have changed them. Earlier releases had fewer.
function storedConstants(code) {
  const found = {};
  for (const [, name, value] of code.matchAll(/^const ([A-Z]+) = (.*);$/gm)) {
    try { found[name] = JSON.parse(value); } catch { /* what is no JSON is settled anew */ }
  }
  return found;
}

function fits(stored, answer) {
  [PATH, COLUMNS] = [stored.PATH, stored.COLUMNS];
  try { return PATH !== undefined && recordsIn(contentOf(answer)) !== null; } catch { return false; }
}

// An empty list tells nothing of its pages.
const isKept = ({ NEXT: next, QUERY: query, SIGNS: signs, BESIDE: beside, LIMIT: limit }, answer) =>
  beside !== undefined && (recordsIn(contentOf(answer)).length === 0 ||
    (limit === null && tryOut(next, query, signs, beside).isClean));

// ---- where the records stand

// The lists of objects that stand in no other list, and the lists of lists beside the names of their columns.
function listsIn(value, path = []) {
  const found = opened(value);
  if (Array.isArray(found)) {
    const count = found.filter(item => isObject(item) && !Array.isArray(item)).length;
    return count > 0 ? [{ PATH: path, count }] : [];
  }
  if (!isObject(found)) return [];
  const COLUMNS = Object.keys(found).find(name => /^(columns|fields|headers?)$/i.test(name));
  const width = opened(found[COLUMNS])?.length;
  return Object.keys(found).flatMap(name => {
    const rows = opened(found[name]), isTable = Array.isArray(rows?.[0]) && rows.every(row => row?.length === width);
    return isTable ? [{ PATH: [...path, name], COLUMNS, count: rows.length }] : listsIn(rows, [...path, name]);
  });
}

// The longest list, unless each text of the answer is one record.
function placeIn(answer, lists) {
  const isAlone = answer.content.length === 1 && isOneRecord(answer.structured, lists);
  if ((isAlone || answer.content.length > 1) && recordsInTexts(answer)) return { PATH: null };
  return lists.reduce((longest, list) => (longest?.count >= list.count ? longest : list), null);
}

// A lone order holds a list, too: that of its lines.
function isOneRecord(object, lists) {
  const isListed = word => $TOOL.toLowerCase().includes(word.toLowerCase());
  const isAnyList = name => /^(items|results?|data|records|rows|entries|list|values|nodes|hits|objects)$/i.test(name);
  return Object.keys(object ?? {}).some(name => /id$/i.test(name) && isListed(name.replace(/_?id$/i, ''))) &&
    !lists.some(list => list.PATH.some(name => isAnyList(name) || isListed(name.slice(0, -1))));
}

// ---- how its pages go on

// The first pages that a run would read, and some of their records as texts. `isClean` where it has no doubt so far,
// `isOver` where the last page is empty.
function tryOut(next, query, signs = [], beside = null) {
  [NEXT, QUERY, SIGNS, BESIDE, LIMIT] = [next, query, signs, beside, null];
  const found = { texts: [], count: 0, pages: [], isClean: true, isOver: false };
  const emit = records => {
    found.count += records.length;
    found.isOver = records.length === 0;
    found.texts.push(...records.slice(0, MOST_COMPARED).map(record => JSON.stringify(record)));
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
  if (!answer || !(valueAt(contentOf(answer), PATH ?? [])?.length > MOST_COMPARED)) answers.set(key, answer);
  return answer;
}

function settlePages(query) {
  const whole = tryOut(null, query), limits = findLimits(query, whole), size = limits.find(({ few }) => few);
  // Small pages show the way on where a usual one has all records, and whether it passes over any.
  const small = size ? { ...query, [size.name]: size.few } : query, first = tryOut(null, small), [page] = first.pages;
  const { way, unsure } = findWay(small, whole, first), found = tryOut(way, small);
  const isFollowed = found.count > first.count;

  // A page that others follow shows which signs speak of them.
  const signs = valuesBeside(page).flatMap(signsIn), came = { pages: 1, records: first.count };
  const proved = signs.filter(sign => (size || isFollowed) && tellsOfMore(sign, page, came));
  const limit = limits.find(({ name, few }) => name !== way?.argument && !(few && (isFollowed || proved.length > 0)));
  // What has no value yet may lead on later.
  const beside = [...whole.pages, ...(way ? found.pages : [])].filter(isObject).flatMap(answer => valuesBeside(answer))
    .filter(([at, value]) => (isFollowed || isFilled(value)) && !/error/i.test(at)).map(([at]) => at.join('.'));
  return { NEXT: way, SIGNS: way || proved.length > 0 ? proved : signs, BESIDE: [...new Set(beside)],
           LIMIT: limit?.name ?? unsure };
}

// The way to the next page, or an argument that may lead there where the list is too short to tell.
function findWay(query, whole, first) {
  // A filter that the answer repeats may bring others too, but not all, or some again.
  const pagesBy = next => {
    const found = tryOut(next, query), isAll = found.pages.length > MOST_PAGES || found.count >= whole.count;
    const isInOrder = begins(whole, found) && new Set(found.texts).size === found.texts.length;
    // An error may stand behind the last numbered page.
    return isAll && isInOrder && (found.isClean || next.counts) ? found : first;
  };
  const ways = waysOn(first.pages[0], query), way = ways.find(next => pagesBy(next).count > first.count);
  if (way || first.count < whole.count) return { way: way ?? null, unsure: null };
  // An empty page shows what would lead on, but the id of a record may be that of another thing.
  const last = ways.find(next => (next.counts || isOnward(next)) && pagesBy(next).isOver);
  return last?.at?.includes(-1) ? { way: null, unsure: last.argument } : { way: last ?? null, unsure: null };
}

const begins = (whole, { texts }) => texts.every((text, i) => i >= whole.texts.length || text === whole.texts[i]);

// The arguments by which the tool may leave out records: a small number brings the beginning of the list, or a large
// one as many. The size of a page brings exactly so `few`.
function findLimits(query, whole) {
  return Object.keys(properties).filter(name => !(name in query)).flatMap(name => {
    if (!takesNumbers(name) && !COUNTING.test(name)) return [];
    const { minimum = 1, maximum = 10000 } = properties[name], few = Math.max(Math.min(2, whole.count - 1), minimum);
    const [small, large] = [few, maximum].map(value => tryOut(null, { ...query, [name]: typed(value, kindOf(name)) }));
    const isPart = small.count > 0 && begins(whole, small);
    const isLimit = isPart || large.count >= whole.count || COUNTING.test(name);
    return isLimit ? [{ name, few: isPart && small.count === few && few < whole.count ? few : null }] : [];
  });
}

// "number", "string" or another kind; undefined where any value may do.
function kindOf(argument) {
  const { type, anyOf = [], default: usual } = properties[argument];
  const [kind] = [type, ...anyOf.map(option => option.type)].flat().filter(name => name && name !== 'null');
  return (kind ?? (usual == null ? undefined : typeof usual))?.replace('integer', 'number');
}

const takesNumbers = argument => ['number', undefined].includes(kindOf(argument));

const COUNTING = /^(p$|page|offset|skip|from$|start_?(at|index)?$)(?!.*(token|cursor))/i;
const ONWARD = /next|cursor|token|after|before|marker/i;

const isOnward = ({ argument, at }) =>
  (at.includes(-1) ? /after|before|max_?id/i.test(argument) : ONWARD.test(argument) && ONWARD.test(at));

// What may lead to the next page: a number, a value of the answer, or the last record's id.
function waysOn(page, query) {
  const last = recordsIn(page).at(-1) ?? {}, ids = Object.keys(last).filter(name => /id$/i.test(name));
  const lastIds = ids.map(name => [[...(PATH ?? []), -1, name], last[name]]);
  // What bears the name of another argument repeats that one.
  const beside = argument => valuesBeside(page).filter(([at]) => at.at(-1) === argument || !(at.at(-1) in properties));
  const free = Object.keys(properties).filter(argument => !(argument in query));
  const numbers = free.filter(argument => COUNTING.test(argument)).flatMap(argument => [0, 1].map(first =>
    ({ argument, counts: /^p/i.test(argument) ? 'pages' : 'records', first, type: kindOf(argument) })));
  const values = free.flatMap(argument => {
    const type = kindOf(argument), isNumber = type === 'number' && !ONWARD.test(argument);
    return [...(isNumber ? [] : beside(argument)), ...(COUNTING.test(argument) ? [] : lastIds)]
      .filter(([, value]) => isFilled(value) && !isObject(value) && value !== true)
      .map(([at]) => ({ argument, at, type }));
  });
  return [...numbers, ...values];
}

// What its name says of a value beside the records: whether it tells of further ones.
function signsIn([at, value]) {
  const name = at.join(' ').replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase().replace(/[^a-z0-9]+/g, '_');
  if (/^(true|false)$/i.test(value)) {
    if (/more|next|truncated|partial|incomplete/.test(name)) return [{ at, more: true }];
    return /last|done|complete|final/.test(name) ? [{ at, more: false }] : [];
  }
  if (!isObject(value) && Number.isInteger(Number(value))) {
    if (/page_count|last_page$|(^|_)pages$/.test(name)) return [{ at, counts: 'pages' }];
    const isTotal = /(^|_)total(_(count|items|records|results|value))?$|^(count|found)$/.test(name);
    if (isTotal) return [{ at, counts: 'records' }];
  }
  return /(^|_)next(_(page|cursor|token|link|url|offset|marker|after))*$/.test(name) ? [{ at, more: true }] : [];
}
