// Tries out how a remote tool gives its records, and hands over the constants for its stream. The stream's own code
// stands above, with its constants as variables, so that a trial reads as a run will.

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
  [PATH, COLUMNS = null] = [place.PATH, place.COLUMNS];
  // An empty list tells nothing of its pages.
  const keeps = recordsIn(contentOf(answer)).length === 0 ||
    (stored.NEXT && tryOut(stored.NEXT, query, stored.SIGNS).isClean);
  const { NEXT = null, SIGNS = [], BESIDE = [], LIMIT = null } = keeps ? stored : settlePages(query);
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

// ---- where the records stand

// The lists of objects that stand in no other list. So does a list of lists beside the names of its columns.
function listsIn(value, path = []) {
  const found = opened(value);
  if (Array.isArray(found)) {
    const count = found.filter(item => isObject(item) && !Array.isArray(item)).length;
    return count > 0 ? [{ PATH: path, count }] : [];
  }
  if (!isObject(found)) return [];
  const members = Object.entries(found).map(([name, item]) => [name, opened(item)]), headers = new Map();
  for (const [name, item] of members) {
    const names = new Set(Array.isArray(item) ? item.map(column => column?.name ?? column) : []);
    if (names.size !== item?.length || ![...names].every(column => typeof column === 'string')) continue;
    if (!headers.has(names.size) || /^(columns|fields|headers?)$/i.test(name)) headers.set(names.size, name);
  }
  return members.flatMap(([name, item]) => {
    const width = item?.[0]?.length, COLUMNS = headers.get(width);
    const isTable = COLUMNS && Array.isArray(item) && item.every(row => Array.isArray(row) && row.length === width);
    return isTable ? [{ PATH: [...path, name], COLUMNS, count: item.length }] : listsIn(item, [...path, name]);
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

// The first pages that a run would read, with some of their records as texts. `isClean` where it would go on, or comes
// to the end, and `isOver` where that is an empty page.
function tryOut(next, query, signs = []) {
  [NEXT, QUERY, SIGNS, BESIDE, LIMIT] = [next, query, signs, null, null];
  const found = { texts: [], count: 0, pages: 0, isClean: true, isOver: false };
  const emit = records => {
    found.count += records.length;
    found.isOver = records.length === 0;
    found.texts.push(...records.slice(0, MOST_COMPARED).map(record => JSON.stringify(record)));
  };
  const mcp = { call: (tool, args) => (++found.pages > MOST_PAGES ? null : answerTo(args)) };
  try {
    read({ mcp, emit, moreRecords: () => { found.isClean = false; } });
  } catch { found.isClean = found.pages > MOST_PAGES; }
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

const begins = (whole, part) => part.every((text, i) => i >= whole.length || text === whole[i]);

function settlePages(query) {
  const whole = tryOut(null, query), limit = findLimit(query, whole);
  // Small pages show the way on where a usual one has all records, and whether it passes over any.
  const small = limit?.few ? { ...query, [limit.name]: limit.few } : query, isSmall = small !== query;
  const page = contentOf(answerTo(small)), { count } = tryOut(null, small);
  const named = valuesBeside(page).flatMap(signsIn), isTold = named.some(({ counts }) => !counts);

  let way = null, most = count;
  for (const [likeness, next] of waysOn(page, isSmall)) {
    if (next.argument in small) continue;
    const { texts, count: all, pages, isClean, isOver } = tryOut(next, small), length = all + isClean / 2;
    // A filter or a limit that the answer repeats may bring others too, but not all, or some again.
    const isInOrder = begins(whole.texts, texts) && new Set(texts).size === texts.length;
    const leads = all > count || (isOver && (next.counts || (likeness >= 1 && !isTold)));
    if (isInOrder && leads && length > most) [way, most] = [next, length];
    if (way === next && isClean && pages > 2) break;
  }

  // A page that others follow shows which signs speak of them, and so may end a list by their silence.
  const isFollowed = isSmall || most > count + 0.5;
  const speaks = sign => { SIGNS = [sign]; return signOfMore(page, { pages: 1, records: count }) !== undefined; };
  const signs = named.filter(sign => !isFollowed || speaks(sign))
    .filter(({ at, counts }) => !way?.at || (!counts && at.join('.') !== way.at.join('.')));
  const isProved = signs.length > 0 && isFollowed;
  const beside = valuesBeside(contentOf(answerTo(query))).filter(([, value]) => isFilled(value));
  return { NEXT: way && { ...way, isTold: isProved }, SIGNS: signs,
           BESIDE: way || isProved ? null : beside.map(([at]) => at.join('.')),
           LIMIT: way || isProved || (isTold && count === 1) ? null : limit?.name ?? null };
}

// "number", "string" or another kind; undefined where any value may do.
function kindOf(argument) {
  const { type, anyOf = [], default: usual } = properties[argument];
  const [kind] = [type, ...anyOf.map(option => option.type)].flat().filter(name => name && name !== 'null');
  return (kind ?? (usual == null ? undefined : typeof usual))?.replace('integer', 'number');
}

const takesNumbers = argument => ['number', undefined].includes(kindOf(argument));

// The argument by which the tool gives `few` records, or may give fewer than all.
function findLimit(query, whole) {
  const limits = Object.keys(properties).filter(name => takesNumbers(name) && !(name in query)).flatMap(name => {
    const { minimum = 1, default: usual } = properties[name], few = Math.max(Math.min(2, whole.count - 1), minimum);
    const { texts, count } = tryOut(null, { ...query, [name]: few });
    const isPart = count > 0 && count < whole.count && begins(whole.texts, texts);
    // What does nothing now may do so later: a few records tell nothing, and as many as are usual may be a part.
    const maybe = usual === whole.count || (whole.count < 3 && usual > 2) || /days|hours/i.test(name);
    return isPart || maybe || COUNTING.test(name) ? [{ name, few: isPart && count === few ? few : null }] : [];
  });
  return limits.find(({ few }) => few) ?? limits[0];
}

const COUNTING = /^(page|offset|skip|start|from|index)/i, ONWARD = /next|cursor|token|after|before|marker/i;

const wordsIn = name => name.replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase().split(/[^a-z0-9]+/);

// What may lead to the next page, the likeliest name first: a value of the answer, a number or, where small pages tell
// the right way from another, the last record's id.
function waysOn(page, isSmall) {
  const last = (isSmall && recordsIn(page).at(-1)) || {};
  const ids = Object.keys(last).filter(name => /id$/i.test(name));
  const values = [...valuesBeside(page), ...ids.map(name => [[...(PATH ?? []), -1, name], last[name]])]
    .filter(([, value]) => isFilled(value) && !isObject(value) && value !== true);
  return Object.keys(properties).flatMap(argument => {
    const type = kindOf(argument), words = wordsIn(argument);
    // What bears the name of another argument repeats that one.
    const suits = ([at, value]) => (at.at(-1) === argument || !(at.at(-1) in properties)) &&
      (type !== 'number' || !Number.isNaN(Number(value)));
    const taken = values.filter(suits).map(([at]) => {
      const shared = wordsIn(at.join(' ')).filter(word => words.includes(word)).length;
      const isOnward = ONWARD.test(argument) && (at.includes(-1) || ONWARD.test(at));
      return [shared + isOnward / 4, { argument, at, type }];
    });
    const counted = (words.includes('page') ? ['pages', 'records'] : ['records', 'pages']).flatMap(counts =>
      [0, 1].map(first => [COUNTING.test(argument) / 2, { argument, counts, first }]));
    return takesNumbers(argument) ? [...taken, ...counted] : taken;
  }).filter(([likeness]) => likeness > 0).sort(([a], [b]) => b - a);
}

// Whether the name of a value says that it tells of further records.
function signsIn([at, value]) {
  const name = wordsIn(at.join(' ')).join('_');
  if (/^(true|false)$/i.test(value)) {
    if (/more|next|truncated|partial|incomplete/.test(name)) return [{ at, more: true }];
    return /last|done|complete|final/.test(name) ? [{ at, more: false }] : [];
  }
  if (!isObject(value) && Number.isInteger(Number(value))) {
    if (/(total|num)_pages|page_count|last_page$|(^|_)pages$/.test(name)) return [{ at, counts: 'pages' }];
    if (/(^|_)(total|count|found)(_(items|records|results|value))?$/.test(name)) return [{ at, counts: 'records' }];
  }
  return /(^|_)next(_(page|cursor|token|link|url|offset|marker|after))*$/.test(name) ? [{ at, more: true }] : [];
}
