// Tries out how a remote tool gives its records, and hands over the constants for its stream. The stream's own code stands
// above, with its constants as variables, so that a trial reads as a run will.

const MOST_CALLS = 60, MOST_PAGES = 4;

const read = run;
run = ctx => {
  const { tool, properties, code } = JSON.parse(ctx.params);
  const stored = storedConstants(code), query = stored.QUERY ?? {};
  [$TOOL, QUERY, ERRORS] = [tool, query, ['error', 'errors']];
  const answer = ctx.mcp.call($TOOL, query);
  if (answer.isError) return { refusal: `the tool answered an error: ${textOf(answer)}` };
  const lists = listsIn(answer.structured);
  if (!keepsPlace(stored, answer)) {
    const place = placeIn(answer, lists);
    if (!place) {
      return { refusal: `this tool's answer has no list of records, or an empty one (${textOf(answer)}): ask your agent to ` +
        'write a stream for it' };
    }
    [PATH, COLUMNS] = [place.path, place.columns];
  }
  ERRORS = ERRORS.filter(name => name !== PATH?.[0]);
  const trials = new Trials(ctx, query, answer);
  const { NEXT, SIGNS, BESIDE, LIMIT } =
    stored.NEXT && trials.read(stored.NEXT, query).isClean ? stored : settlePages(trials, query, properties);
  const others = lists.filter(({ path }) => PATH && path.join('.') !== PATH.join('.'));
  return { constants: { QUERY: query, PATH, COLUMNS, NEXT, SIGNS, BESIDE, LIMIT, ERRORS, TOOL: tool },
           others: others.map(({ path, count }) => `${path.join('.')} (${count})`) };
};

// A person or an agent may have changed them. Earlier releases had fewer.
function storedConstants(code) {
  const found = {};
  for (const [, name, value] of code.matchAll(/^const ([A-Z]+) = (.*);$/gm)) {
    try { found[name] = JSON.parse(value); } catch { /* whoever wrote it in another form has it settled anew */ }
  }
  return found;
}

function keepsPlace(stored, answer) {
  if (stored.PATH === undefined) return false;
  [PATH, COLUMNS] = [stored.PATH, stored.COLUMNS ?? null];
  try { return recordsIn(answer) !== null; } catch { return false; }
}

// ---- where the records stand

// The lists of objects that stand in no other list. So does a list of lists beside the names of its columns.
function listsIn(value, path = []) {
  const found = opened(value);
  if (Array.isArray(found)) {
    const count = found.filter(item => isObject(item) && !Array.isArray(item)).length;
    return count > 0 ? [{ path, columns: null, count }] : [];
  }
  if (!isObject(found)) return [];
  const members = Object.entries(found).map(([name, item]) => [name, opened(item)]), headers = new Map();
  for (const [name, item] of members) {
    const width = countNames(item);
    if (!headers.has(width) || /^(columns|fields|headers?)$/i.test(name)) headers.set(width, name);
  }
  return members.flatMap(([name, item]) => {
    const columns = headers.get(widthOf(item));
    return columns ? [{ path: [...path, name], columns, count: item.length }] : listsIn(item, [...path, name]);
  });
}

// 0 where the list names no columns.
function countNames(list) {
  const names = Array.isArray(list) ? list.map(item => item?.name ?? item) : [];
  return names.every(name => typeof name === 'string') && new Set(names).size === names.length ? names.length : 0;
}

// Null where the rows are no lists of one length.
const widthOf = rows => (Array.isArray(rows) && Array.isArray(rows[0]) && rows[0].length > 0 &&
  rows.every(row => Array.isArray(row) && row.length === rows[0].length) ? rows[0].length : null);

// The longest list, unless each text of the answer is one record.
function placeIn(answer, lists) {
  const { content, structured } = answer;
  const areRecords = content.length > 0 && !Array.isArray(structured) && recordsInTexts(answer) &&
    JSON.stringify(opened(content[0].text)) === JSON.stringify(structured);
  if (areRecords && (content.length > 1 || isOneRecord(structured, lists))) return { path: null, columns: null };
  return lists.reduce((longest, list) => (longest?.count >= list.count ? longest : list), undefined);
}

// A lone order holds a list, too: that of its lines.
function isOneRecord(object, lists) {
  const isListed = word => $TOOL.toLowerCase().includes(word.toLowerCase());
  const holdsRecords = name => isListed(name.slice(0, -1)) ||
    /^(items|results?|data|records|rows|entries|list|values|nodes|edges|elements|documents|hits|objects)$/i.test(name);
  return Object.keys(object).some(name => /id$/i.test(name) && isListed(name.replace(/_?id$/i, ''))) &&
    !lists.some(({ path }) => path.some(holdsRecords));
}

// ---- how its pages go on

class Trials {
  constructor(ctx, query, answer) {
    this.ctx = ctx;
    this.answers = new Map([[JSON.stringify(query), answer]]);
  }

  // The records of the first pages that a run would read, as texts. `isClean` where it would go on, or comes to the end,
  // and `isOver` where that is an empty page.
  read(next, query) {
    [NEXT, QUERY, SIGNS, BESIDE, LIMIT] = [next, query, [], null, null];
    const texts = [];
    let pages = 0, isClean = true, isOver = false;
    const mcp = { call: (tool, args) => (++pages > MOST_PAGES ? null : this.answer(args)) };
    const emit = records => {
      isOver = records.length === 0;
      texts.push(...records.map(record => JSON.stringify(record)));
    };
    try {
      read({ mcp, emit, moreRecords: () => { isClean = false; } });
    } catch { isClean = pages > MOST_PAGES; }
    return { texts, pages, isClean, isOver };
  }

  // Null for a call that the server refuses.
  answer(args) {
    const key = JSON.stringify(args);
    if (!this.answers.has(key) && this.answers.size < MOST_CALLS) {
      this.answers.set(key, null);
      try { this.answers.set(key, this.ctx.mcp.call($TOOL, args)); } catch { /* it takes no such arguments */ }
    }
    return this.answers.get(key) ?? null;
  }
}

const isBeginning = (part, whole) => part.every((text, i) => i >= whole.length || text === whole[i]);

function settlePages(trials, query, properties) {
  // Servers that declare no arguments may take the usual one.
  const kinds = Object.entries(properties).map(([name, property]) => [name, kindOf(property)]);
  if (kinds.length === 0) kinds.push(['cursor', 'any']);
  const whole = trials.read(null, query).texts, limit = findLimit(trials, query, whole, properties, kinds);

  // Small pages show the way on where a usual one has all records, and whether it passes over any.
  const small = limit?.few ? { ...query, [limit.name]: limit.few } : query;
  const page = trials.answer(small), first = trials.read(null, small).texts;
  const named = valuesBeside(page.structured).flatMap(signsIn), isTold = named.some(({ more }) => more !== undefined);
  let best = { way: null, length: first.length };
  for (const { way, likeness } of waysOn(page, kinds.filter(([name]) => !(name in small)), small !== query)) {
    // The first page has a number, too.
    if (way.counts) {
      const { texts } = trials.read(null, { ...small, [way.argument]: way.first });
      if (texts.length !== first.length || !isBeginning(texts, first)) continue;
    }
    const { texts, pages, isClean, isOver } = trials.read(way, small);
    // A filter or a limit that the answer repeats may bring others too, but not all, or some again.
    if (new Set(texts).size < texts.length || !isBeginning(texts, whole)) continue;
    const leads = texts.length > first.length ? likeness > 0 || small !== query || (isClean && pages > 2) :
      isOver && likeness > 0 && (way.counts || !isTold), length = texts.length + (isClean ? 0.5 : 0);
    if (leads && length > best.length) best = { way, length };
    if (best.way === way && isClean && pages > 2 && texts.length > first.length) break;
  }

  // A page that others follow shows which signs speak of them.
  const { way } = best, isFollowed = best.length >= first.length + 1 || small !== query;
  const speaks = sign => { SIGNS = [sign]; return signOfMore(page, { pages: 1, records: first.length }) !== undefined; };
  const signs = named.filter(sign => !isFollowed || speaks(sign))
    .filter(({ at, counts }) => !way?.at || (!counts && at.join('.') !== way.at.join('.')));
  const beside = valuesBeside(trials.answer(query).structured).filter(([, value]) => isFilled(value));
  return { NEXT: way, SIGNS: signs, BESIDE: way || isTold ? null : beside.map(([at]) => at.join('.')),
           LIMIT: way || signs.length > 0 ? null : limit?.name ?? null };
}

// "number", "string" or another kind; undefined where any value may do.
function kindOf({ type, anyOf = [], default: usual }) {
  const types = [type, ...anyOf.map(option => option.type)].flat().filter(name => name && name !== 'null');
  const kind = types[0] ?? (usual == null ? undefined : typeof usual);
  return kind === 'integer' ? 'number' : kind;
}

const maybeNumber = kind => kind === 'number' || kind === undefined;

// The argument by which the tool gives `few` records, or fewer.
function findLimit(trials, query, whole, properties, kinds) {
  const names = kinds.filter(([name, kind]) => maybeNumber(kind) && !(name in query)).map(([name]) => name), limits = [];
  for (const name of whole.length > 1 ? names : []) {
    const few = Math.max(Math.min(2, whole.length - 1), properties[name].minimum ?? 0);
    const { texts } = trials.read(null, { ...query, [name]: few });
    if (texts.length > 0 && texts.length < whole.length && isBeginning(texts, whole))
      limits.push({ name, few: texts.length === few ? few : null });
  }
  // What does nothing now may do so later: a few records show little, and as many as the tool gives by itself may be a part.
  const mayLimit = name => (whole.length > 2 ? properties[name].default === whole.length : properties[name].default > whole.length);
  const name = names.find(candidate => mayLimit(candidate) || COUNTING.test(candidate));
  return limits.find(({ few }) => few) ?? limits[0] ?? (name ? { name } : null);
}

const COUNTING = /^(page|offset|skip|start|from|index)/i;

const wordsIn = name => name.replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase().split(/[^a-z0-9]+/);

// What may lead to the next page, the likeliest first: a value that is named like the argument, or speaks of more.
function waysOn(page, kinds, isSmall) {
  const ids = isSmall && PATH ? Object.entries(recordsIn(page).at(-1)).filter(([name]) => /id$/i.test(name)) : [];
  const values = [...valuesBeside(page.structured), ...ids.map(([name, value]) => [[...PATH, -1, name], value])]
    .filter(([, value]) => isFilled(value) && !isObject(value) && value !== true);
  return kinds.flatMap(([argument, kind]) => {
    const words = wordsIn(argument), fits = value => (kind === 'number' ? !Number.isNaN(Number(value)) : kind !== 'boolean');
    const taken = values.filter(([, value]) => fits(value)).map(([at, value]) => {
      const likeness = wordsIn(at.join(' ')).filter(word => words.includes(word)).length;
      return { likeness: likeness + signsIn([at, value]).filter(({ more }) => more).length, way: { argument, at, type: kind } };
    });
    const counted = (words.includes('page') ? ['pages', 'records'] : ['records', 'pages']).flatMap(counts =>
      [0, 1].map(first => ({ likeness: 0.5, way: { argument, counts, first } })));
    const goesOn = maybeNumber(kind) && (isSmall || COUNTING.test(argument));
    return [...taken, ...(goesOn ? counted : [])];
  }).sort((a, b) => b.likeness - a.likeness);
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
    if (/(^|_)(total|count|found)(_(items|records|results|rows|elements|size|count))?$/.test(name)) return [{ at, counts: 'records' }];
  }
  return /(^|_)next(_(page|cursor|token|link|url|offset|marker|key|index|after))*$/.test(name) ? [{ at, more: true }] : [];
}
