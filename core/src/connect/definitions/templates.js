// The code of the connector templates. A line "//# name" begins a section, and templates.json names the sections that
// make up each script. Agents copy this code with its comments.

//# checked
// Every failure must throw: a run that ends quietly counts as a complete read, and the rows that it did not see are
// marked deleted.
function checked(answer, what) {
  if (answer.status >= 200 && answer.status <= 299) return answer;
  throw new Error(`${what}: HTTP ${answer.status} ${answer.error || (answer.text || '').slice(0, 200)}`.trim());
}

//# list_at
// An answer without its list is a failure too, not an empty page.
function listAt(json, name) {
  if (json && Array.isArray(json[name])) return json[name];
  throw new Error(`the answer has no list '${name}'`);
}

//# items
function run(ctx) {
  for (let page = 1; ; page++) {
    // In an order in which an edited record keeps its place: pages that move while they are read hide records.
    const answer = checked(ctx.http.get('/items', { page, per_page: 100, sort: 'id' }), 'GET /items');
    const items = listAt(answer.json, 'items');
    if (items.length === 0) return;
    ctx.emit(items);
  }
}

//# contact_names
const CONTACTS = '/crm/v3/objects/contacts';
const PROPERTIES = ['email', 'firstname', 'lastname'];

//# contacts
function run(ctx) {
  let after;
  do {
    const query = { limit: 100, properties: PROPERTIES.join(',') };
    if (after) query.after = after;
    const { json } = checked(ctx.http.get(CONTACTS, query), `GET ${CONTACTS}`);
    ctx.emit(listAt(json, 'results'));
    after = json.paging?.next?.after;
  } while (after);
}

//# contact_create
function run(ctx) {
  const { row } = ctx.write;
  // The look-up makes a retry safe: an earlier try may have created the contact.
  if (!row.email) throw new Error('a new contact needs an email: it is looked up before it is created');
  const search = {
    filterGroups: [{ filters: [{ propertyName: 'email', operator: 'EQ', value: row.email }] }],
    properties: PROPERTIES,
    limit: 1,
  };
  const answer = checked(ctx.http.post(`${CONTACTS}/search`, search), 'searching the contact');
  const [found] = listAt(answer.json, 'results');
  if (found) return ctx.emit(found);

  const properties = {};
  for (const name of PROPERTIES) if (row[name] != null) properties[name] = row[name];
  ctx.emit(checked(ctx.http.post(CONTACTS, { properties }), 'creating the contact').json);
}

//# contact_update
function run(ctx) {
  const { id, changes } = ctx.write;
  const properties = {};
  // The provider clears a property that is set to the empty text.
  for (const name of PROPERTIES) if (name in changes) properties[name] = changes[name] ?? '';
  const answer = ctx.http.patch(`${CONTACTS}/${encodeURIComponent(id)}`, { properties });
  ctx.emit(checked(answer, 'updating the contact').json);
}

//# contact_fetch
function run(ctx) {
  const answer = ctx.http.get(`${CONTACTS}/${encodeURIComponent(ctx.write.id)}`, { properties: PROPERTIES.join(',') });
  ctx.emit(checked(answer, 'reading the contact').json);
}

//# orders
function run(ctx) {
  const { text } = checked(ctx.http.get('/export/orders.csv'), 'GET /export/orders.csv');
  // A portal that ended the sign-in often answers its login page with the status 200.
  if (!text.split('\n', 1)[0].includes('order_id')) throw new Error('the answer is not the export of the orders');
  ctx.emit(ctx.csv.parse(text, { decimal: '.' }));
}

//# site_records
function run(ctx) {
  for (let offset = 0; ; ) {
    // In an order in which an edited record keeps its place: pages that move while they are read hide records.
    const answer = checked(ctx.http.get('/api/records', { offset, limit: 100, sort: 'id' }), 'GET /api/records');
    const records = listAt(answer.json, 'records');
    if (records.length === 0) return;
    ctx.emit(records);
    offset += records.length;
  }
}

//# tool_records
function run(ctx) {
  let cursor;
  do {
    // The call throws when the server cannot be reached or refuses it; `isError` is a failure of the tool itself.
    const { content, structured, isError } = ctx.mcp.call('list_records', cursor ? { cursor } : {});
    if (isError) throw new Error(`list_records: ${content[0]?.text ?? 'the tool failed'}`);
    ctx.emit(listAt(structured, 'records'));
    cursor = structured.next_cursor;
  } while (cursor);
}
