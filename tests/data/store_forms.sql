-- The forms that a workspace's file has had, oldest first. Each part brings a file of the release before it to the next
-- one's, as that release did. A part that is here never changes: such files exist.

-- RELEASE: The audit log's text was called `detail`.
CREATE TABLE _tavro_tables(name TEXT PRIMARY KEY, kind TEXT NOT NULL, description TEXT,
    created_at TEXT DEFAULT (datetime('now')), database TEXT);
CREATE TABLE _tavro_columns(table_name TEXT, name TEXT, type TEXT, description TEXT,
    nullable INTEGER, derived TEXT, inputs TEXT, PRIMARY KEY(table_name, name));
CREATE TABLE _tavro_history(id INTEGER PRIMARY KEY AUTOINCREMENT,
    at TEXT DEFAULT (datetime('now')), actor TEXT, import_id INTEGER, table_name TEXT, row_key TEXT, op TEXT,
    column_name TEXT, old TEXT, new TEXT);
CREATE INDEX _tavro_history_row ON _tavro_history(table_name, row_key);
CREATE TABLE _tavro_people(email TEXT PRIMARY KEY, rights TEXT NOT NULL,
    hidden TEXT NOT NULL DEFAULT '[]', created_at TEXT DEFAULT (datetime('now')), last_seen TEXT);
CREATE TABLE _tavro_audit(id INTEGER PRIMARY KEY AUTOINCREMENT, at TEXT DEFAULT (datetime('now')),
    actor TEXT, tool TEXT, outcome TEXT, detail TEXT);
CREATE TABLE _tavro_connectors(name TEXT PRIMARY KEY, version INTEGER, spec TEXT,
    description TEXT, updated_at TEXT DEFAULT (datetime('now')), updated_by TEXT);
CREATE TABLE _tavro_connector_versions(name TEXT, version INTEGER, spec TEXT,
    saved_at TEXT DEFAULT (datetime('now')), saved_by TEXT, PRIMARY KEY(name, version));
CREATE TABLE _tavro_connector_runs(id INTEGER PRIMARY KEY AUTOINCREMENT, connector TEXT,
    stream TEXT, version INTEGER, dry_run INTEGER, status TEXT, started TEXT DEFAULT (datetime('now')),
    elapsed_ms INTEGER, http_calls INTEGER, statuses TEXT, pages INTEGER, fetched INTEGER, inserted INTEGER,
    updated INTEGER, rejected INTEGER, complete INTEGER, mapping_misses TEXT, fields TEXT, drift TEXT,
    error TEXT, actor TEXT, connection TEXT);
CREATE TABLE _tavro_watermarks(source TEXT, name TEXT, value TEXT, advanced_at TEXT,
    PRIMARY KEY(source, name));
CREATE TABLE _tavro_metrics(name TEXT PRIMARY KEY, sql TEXT NOT NULL, description TEXT, unit TEXT,
    params TEXT, inputs TEXT, database TEXT, version INTEGER, updated_at TEXT DEFAULT (datetime('now')),
    updated_by TEXT);
CREATE TABLE _tavro_metric_points(id INTEGER PRIMARY KEY AUTOINCREMENT, metric TEXT,
    version INTEGER, params TEXT, result TEXT, data_as_of TEXT, at TEXT DEFAULT (datetime('now')), actor TEXT);
CREATE TABLE _tavro_questions(name TEXT PRIMARY KEY, base TEXT NOT NULL, measures TEXT,
    dimensions TEXT NOT NULL DEFAULT '[]', params TEXT NOT NULL DEFAULT '{}', description TEXT, unit TEXT,
    version INTEGER NOT NULL DEFAULT 1, updated_at TEXT DEFAULT (datetime('now')), updated_by TEXT);
CREATE TABLE _tavro_checks(name TEXT PRIMARY KEY, table_name TEXT, sql TEXT, severity TEXT,
    description TEXT, updated_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_check_results(id INTEGER PRIMARY KEY AUTOINCREMENT, check_name TEXT,
    at TEXT DEFAULT (datetime('now')), ok INTEGER, violations INTEGER, sample TEXT, error TEXT);
CREATE TABLE _tavro_matviews(name TEXT PRIMARY KEY, sql TEXT NOT NULL, refreshed_at TEXT,
    rows INTEGER, duration_ms INTEGER, defined_by TEXT, updated_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_feedback(id INTEGER PRIMARY KEY AUTOINCREMENT,
    at TEXT DEFAULT (datetime('now')), person TEXT, kind TEXT, message TEXT);
CREATE TABLE _tavro_connector_state(connector TEXT, stream TEXT, connection TEXT, value TEXT,
    saved_at TEXT, PRIMARY KEY(connector, stream, connection));
CREATE TABLE _tavro_connector_schedule(connector TEXT, stream TEXT,
    enabled INTEGER NOT NULL DEFAULT 0, every_minutes INTEGER, next_run TEXT, last_run TEXT, last_status TEXT,
    paused_reason TEXT, requested_by TEXT, requested_at TEXT, enabled_by TEXT, enabled_at TEXT,
    PRIMARY KEY(connector, stream));
CREATE TABLE _tavro_files(id TEXT PRIMARY KEY, name TEXT, sha256 TEXT, bytes INTEGER,
    uploaded_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_file_blobs(id TEXT PRIMARY KEY, data BLOB);
CREATE TABLE _tavro_uploads(token_hash TEXT PRIMARY KEY, person TEXT, name TEXT, expires_at TEXT,
    used INTEGER NOT NULL DEFAULT 0);
CREATE TABLE _tavro_import_recipes(name TEXT PRIMARY KEY, spec TEXT NOT NULL, version INTEGER,
    updated_at TEXT, updated_by TEXT);
CREATE TABLE _tavro_imports(id INTEGER PRIMARY KEY AUTOINCREMENT, recipe TEXT,
    recipe_version INTEGER, file_id TEXT, sha256 TEXT, dry_run INTEGER, status TEXT, staged INTEGER,
    inserted INTEGER, updated INTEGER, rejected INTEGER, report TEXT, at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_oauth_states(state TEXT PRIMARY KEY, connector TEXT, connection TEXT,
    expires_at TEXT);
CREATE TABLE _tavro_workspaces(name TEXT PRIMARY KEY, owner TEXT,
    created_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_mcp_probe(url TEXT PRIMARY KEY, at INTEGER NOT NULL, result TEXT NOT NULL);
CREATE TABLE _tavro_mcp_clients(issuer TEXT PRIMARY KEY, client_id TEXT NOT NULL,
    client_secret TEXT);
CREATE TABLE _tavro_mcp_oauth_states(state_hash TEXT PRIMARY KEY, url TEXT NOT NULL,
    connector TEXT NOT NULL, issuer TEXT NOT NULL, verifier TEXT NOT NULL, client_id TEXT NOT NULL,
    client_secret TEXT, resource TEXT NOT NULL, token_endpoint TEXT NOT NULL,
    iss_param INTEGER NOT NULL DEFAULT 0, expires INTEGER NOT NULL);
CREATE TABLE _tavro_mcp_catalog(name TEXT NOT NULL, url TEXT NOT NULL, title TEXT,
    description TEXT, publisher TEXT, updated_at TEXT, registry_link TEXT, checked_on TEXT, sign_in TEXT,
    PRIMARY KEY(name, url));
CREATE TABLE _tavro_mcp_catalog_meta(id INTEGER PRIMARY KEY CHECK(id=1), etag TEXT,
    copy_date TEXT, fetched_local INTEGER, last_error TEXT);
CREATE TABLE _tavro_local_workspaces(slug TEXT PRIMARY KEY, space TEXT NOT NULL,
    created_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_connector_secrets(connector TEXT NOT NULL, connection TEXT NOT NULL,
    vals TEXT NOT NULL, PRIMARY KEY(connector, connection));
CREATE TABLE _tavro_connections(connector TEXT NOT NULL, connection TEXT NOT NULL,
    label TEXT NOT NULL, is_default INTEGER NOT NULL DEFAULT 0, auth_kind TEXT,
    created_at TEXT DEFAULT (datetime('now')), updated_at TEXT, PRIMARY KEY(connector, connection));
CREATE TABLE _tavro_deps(object TEXT NOT NULL, kind TEXT, depends_on TEXT NOT NULL,
    optional INTEGER NOT NULL DEFAULT 0, PRIMARY KEY(object, depends_on));
CREATE TABLE _tavro_purged(table_name TEXT PRIMARY KEY, connector TEXT, stream TEXT, columns TEXT,
    purged_at TEXT DEFAULT (datetime('now')), backup TEXT);
CREATE TABLE _tavro_meaning(tbl TEXT PRIMARY KEY, col TEXT NOT NULL, speaker_col TEXT,
    time_col TEXT, model TEXT, created_by TEXT, created_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_passages(id INTEGER PRIMARY KEY AUTOINCREMENT, tbl TEXT NOT NULL,
    row_key TEXT NOT NULL, col TEXT NOT NULL, seq INTEGER NOT NULL, b0 INTEGER, b1 INTEGER, speaker TEXT,
    t_start TEXT, hash TEXT);
CREATE INDEX _tavro_passages_row ON _tavro_passages(tbl, row_key);
CREATE TABLE _tavro_vectors(id INTEGER PRIMARY KEY, vec BLOB NOT NULL);
CREATE TABLE _tavro_meaning_dirty(tbl TEXT NOT NULL, row_key TEXT NOT NULL,
    PRIMARY KEY(tbl, row_key));
CREATE TABLE _tavro_extensions(id TEXT PRIMARY KEY, state TEXT NOT NULL, version TEXT,
    bytes_done INTEGER, bytes_total INTEGER, error TEXT, installed_at TEXT);
CREATE TABLE _tavro_teams(name TEXT PRIMARY KEY, description TEXT,
    created_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_team_members(team TEXT NOT NULL, email TEXT NOT NULL,
    PRIMARY KEY(team, email));
CREATE TABLE _tavro_policies(name TEXT PRIMARY KEY, kind TEXT NOT NULL, principal TEXT NOT NULL,
    latest_version INTEGER NOT NULL DEFAULT 1, active_version INTEGER, retired INTEGER NOT NULL DEFAULT 0,
    broken INTEGER NOT NULL DEFAULT 0, broken_reason TEXT, pending_action TEXT, pending_version INTEGER,
    pending_hash TEXT, pending_at TEXT, created_by TEXT, created_at TEXT DEFAULT (datetime('now')));
CREATE TABLE _tavro_policy_versions(name TEXT NOT NULL, version INTEGER NOT NULL,
    text TEXT NOT NULL, spec TEXT NOT NULL, sql TEXT, status TEXT NOT NULL, test_report TEXT, spec_hash TEXT,
    snapshot TEXT, created_by TEXT, compiled_by TEXT, approved_by TEXT, approved_at TEXT,
    created_at TEXT DEFAULT (datetime('now')), PRIMARY KEY(name, version));
CREATE TABLE _tavro_builder(id TEXT PRIMARY KEY, mode TEXT NOT NULL, connector TEXT NOT NULL,
    name TEXT NOT NULL, domain TEXT NOT NULL, docs_url TEXT NOT NULL, logo TEXT, created_by TEXT NOT NULL,
    created_at TEXT DEFAULT (datetime('now')), updated_at TEXT, claude_at INTEGER,
    polls INTEGER NOT NULL DEFAULT 0, state TEXT NOT NULL);
CREATE TABLE _tavro_packs(id TEXT PRIMARY KEY, state TEXT NOT NULL DEFAULT 'off', hooks TEXT,
    version TEXT, enabled_by TEXT, enabled_at TEXT);
CREATE TABLE _tavro_transforms(name TEXT PRIMARY KEY, title TEXT, purpose TEXT,
    code TEXT NOT NULL, hash TEXT NOT NULL, state TEXT NOT NULL DEFAULT 'off', dry_hash TEXT, dry_report TEXT,
    requested_by TEXT, requested_at TEXT, approved_hash TEXT, enabled_by TEXT, enabled_at TEXT, created_by TEXT,
    created_at TEXT DEFAULT (datetime('now')), reason TEXT);
CREATE TABLE _tavro_writeback(connector TEXT NOT NULL, stream TEXT NOT NULL,
    state TEXT NOT NULL DEFAULT 'off', hash TEXT, approved_hash TEXT, dry_hash TEXT, dry_at TEXT,
    dry_report TEXT, requested_by TEXT, requested_at TEXT, enabled_by TEXT, enabled_at TEXT, reason TEXT,
    PRIMARY KEY(connector, stream));
CREATE TABLE _tavro_outbox(id INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT NOT NULL,
    connector TEXT, stream TEXT, connection TEXT, op TEXT NOT NULL, row_key TEXT NOT NULL,
    payload TEXT NOT NULL, idempotency_key TEXT NOT NULL, requested_by TEXT, approved_by TEXT,
    status TEXT NOT NULL DEFAULT 'queued', provider_id TEXT, error TEXT, attempts INTEGER NOT NULL DEFAULT 0,
    at TEXT DEFAULT (datetime('now')), next_at TEXT DEFAULT (datetime('now')), sent_at TEXT, done_at TEXT,
    handler_hash TEXT);
CREATE INDEX _tavro_outbox_status ON _tavro_outbox(status, next_at);
CREATE TABLE _tavro_tasks(id INTEGER PRIMARY KEY AUTOINCREMENT, kind TEXT NOT NULL, policy TEXT,
    subject TEXT, reason TEXT NOT NULL, created_at TEXT DEFAULT (datetime('now')), resolved_by TEXT,
    resolved_at TEXT);
ALTER TABLE _tavro_connector_runs ADD COLUMN retries INTEGER;
ALTER TABLE _tavro_connector_runs ADD COLUMN rate_limited INTEGER;
ALTER TABLE _tavro_connector_runs ADD COLUMN waited_ms INTEGER;
ALTER TABLE _tavro_mcp_catalog ADD COLUMN featured INTEGER NOT NULL DEFAULT 0;
ALTER TABLE _tavro_tables ADD COLUMN owner TEXT;
ALTER TABLE _tavro_tables ADD COLUMN sealed_at TEXT;
ALTER TABLE _tavro_tables ADD COLUMN detached_at TEXT;
ALTER TABLE _tavro_columns ADD COLUMN role TEXT;
ALTER TABLE _tavro_teams ADD COLUMN source TEXT;
ALTER TABLE _tavro_teams ADD COLUMN source_ref TEXT;
ALTER TABLE _tavro_mcp_oauth_states ADD COLUMN revocation_endpoint TEXT;
ALTER TABLE _tavro_connector_schedule ADD COLUMN connections TEXT;
ALTER TABLE _tavro_connections ADD COLUMN checked_at TEXT;
ALTER TABLE _tavro_connections ADD COLUMN check_ok INTEGER;
ALTER TABLE _tavro_connections ADD COLUMN check_detail TEXT;
-- What its people had.
INSERT INTO _tavro_audit(detail) VALUES('kept');
INSERT INTO _tavro_metrics(name, sql) VALUES('sales', 'SELECT 1');
INSERT INTO _tavro_deps VALUES('revenue', 'matview', 'orders', 1);
INSERT INTO _tavro_policies(name, kind, principal, broken, broken_reason) VALUES
    ('closed', 'team', 'north', 1, 'leak probe failed after a schema change'),
    ('partly', 'team', 'south', 1, 'orders: the table is gone');
INSERT INTO _tavro_passages(tbl, row_key, col, seq, speaker) VALUES
    ('calls', '1', 'text', 0, 'Paid at 10'), ('calls', '2', 'text', 0, NULL);
INSERT INTO _tavro_outbox(table_name, op, row_key, payload, idempotency_key) VALUES
    ('deals', 'update', '1', '{}', 'a'), ('deals', 'update', '2', '{}', 'b');
INSERT INTO _tavro_matviews(name, sql) VALUES('changes', 'SELECT new FROM _tavro_history');

-- RELEASE
ALTER TABLE _tavro_audit RENAME COLUMN detail TO summary;

-- RELEASE
DROP TABLE _tavro_deps;
CREATE TABLE _tavro_deps(object TEXT NOT NULL, kind TEXT, depends_on TEXT NOT NULL,
    optional INTEGER NOT NULL DEFAULT 0, PRIMARY KEY(object, kind, depends_on));
INSERT INTO _tavro_deps VALUES('revenue', 'matview', 'orders', 1);

-- RELEASE
ALTER TABLE _tavro_imports ADD COLUMN table_name TEXT;
ALTER TABLE _tavro_check_results ADD COLUMN columns_read TEXT;
ALTER TABLE _tavro_metric_points ADD COLUMN policies TEXT;
CREATE INDEX _tavro_history_table ON _tavro_history(table_name);
INSERT INTO _tavro_deps VALUES('changes', 'matview', '_tavro_history', 2);

-- RELEASE
CREATE INDEX _tavro_outbox_waiting ON _tavro_outbox(table_name, row_key)
    WHERE status IN ('queued','sending','failed');
CREATE INDEX _tavro_outbox_counts ON _tavro_outbox(table_name, status, requested_by, connector, stream);

-- RELEASE
CREATE INDEX _tavro_connector_runs_stream ON _tavro_connector_runs(connector, stream, dry_run);

-- RELEASE
ALTER TABLE _tavro_people ADD COLUMN removed_at TEXT;
UPDATE _tavro_policies SET broken=2 WHERE name='closed';

-- RELEASE
ALTER TABLE _tavro_connector_versions ADD COLUMN saved_through TEXT;
ALTER TABLE _tavro_tables ADD COLUMN defined_by TEXT;
ALTER TABLE _tavro_tables ADD COLUMN defined_through TEXT;

-- RELEASE
ALTER TABLE _tavro_connections ADD COLUMN sign_in_refusal TEXT;
ALTER TABLE _tavro_connections ADD COLUMN definition_mends INTEGER;

-- RELEASE
ALTER TABLE _tavro_metric_points ADD COLUMN outdated INTEGER NOT NULL DEFAULT 0;
ALTER TABLE _tavro_check_results ADD COLUMN outdated INTEGER NOT NULL DEFAULT 0;

-- RELEASE
ALTER TABLE _tavro_oauth_states ADD COLUMN verifier TEXT;

-- RELEASE
ALTER TABLE _tavro_connector_schedule ADD COLUMN unfinished INTEGER NOT NULL DEFAULT 0;
CREATE INDEX _tavro_connector_runs_open ON _tavro_connector_runs(id) WHERE status='running';
CREATE INDEX _tavro_outbox_lines
    ON _tavro_outbox(connector, coalesce(connection,'default'), id, next_at) WHERE status='queued';

-- RELEASE
CREATE TABLE _tavro_versions(table_name TEXT, source_id TEXT, connection TEXT,
    last_run INTEGER NOT NULL, PRIMARY KEY(table_name, source_id, connection)) WITHOUT ROWID;

-- RELEASE
CREATE INDEX _tavro_check_results_name ON _tavro_check_results(check_name);

-- RELEASE
ALTER TABLE _tavro_mcp_clients ADD COLUMN scopes TEXT;

-- RELEASE
ALTER TABLE _tavro_oauth_states ADD COLUMN prompt TEXT;

-- RELEASE
DROP INDEX _tavro_outbox_lines;
CREATE INDEX _tavro_outbox_turns
    ON _tavro_outbox(connector, coalesce(connection,'default'), next_at, id) WHERE status='queued';

-- RELEASE
ALTER TABLE _tavro_policy_versions ADD COLUMN passed TEXT;

-- RELEASE
CREATE INDEX _tavro_connector_runs_clean ON _tavro_connector_runs(connector, stream) WHERE status='ok' AND dry_run=0;

-- RELEASE
CREATE TABLE _tavro_outbox_totals(table_name TEXT, status TEXT, requested_by TEXT, connector TEXT,
    stream TEXT, entries INTEGER NOT NULL, PRIMARY KEY(table_name, status, requested_by, connector, stream))
    WITHOUT ROWID;
CREATE TRIGGER _tavro_outbox_added AFTER INSERT ON _tavro_outbox BEGIN
    INSERT INTO _tavro_outbox_totals VALUES
        (NEW.table_name, NEW.status, coalesce(NEW.requested_by,''), coalesce(NEW.connector,''),
         coalesce(NEW.stream,''), 1)
    ON CONFLICT DO UPDATE SET entries=entries+excluded.entries; END;
CREATE TRIGGER _tavro_outbox_moved AFTER UPDATE OF status ON _tavro_outbox
    WHEN NEW.status<>OLD.status BEGIN
    INSERT INTO _tavro_outbox_totals VALUES
        (OLD.table_name, OLD.status, coalesce(OLD.requested_by,''), coalesce(OLD.connector,''),
         coalesce(OLD.stream,''), -1),
        (NEW.table_name, NEW.status, coalesce(NEW.requested_by,''), coalesce(NEW.connector,''),
         coalesce(NEW.stream,''), 1)
    ON CONFLICT DO UPDATE SET entries=entries+excluded.entries; END;
CREATE TRIGGER _tavro_outbox_removed AFTER DELETE ON _tavro_outbox BEGIN
    INSERT INTO _tavro_outbox_totals VALUES
        (OLD.table_name, OLD.status, coalesce(OLD.requested_by,''), coalesce(OLD.connector,''),
         coalesce(OLD.stream,''), -1)
    ON CONFLICT DO UPDATE SET entries=entries+excluded.entries; END;
INSERT INTO _tavro_outbox_totals VALUES('deals', 'queued', '', '', '', 2);

-- RELEASE
ALTER TABLE _tavro_outbox ADD COLUMN error_kind TEXT;
ALTER TABLE _tavro_connector_schedule ADD COLUMN pause TEXT;
ALTER TABLE _tavro_tasks ADD COLUMN appeared TEXT;
ALTER TABLE _tavro_tasks ADD COLUMN column_name TEXT;
CREATE TRIGGER _tavro_outbox_reworded AFTER UPDATE OF error ON _tavro_outbox
    WHEN NEW.error IS NOT OLD.error AND NEW.error_kind=OLD.error_kind AND NEW.status<>'cancelled' BEGIN
    UPDATE _tavro_outbox SET error_kind=NULL WHERE id=NEW.id; END;
CREATE TRIGGER _tavro_schedule_reworded AFTER UPDATE OF paused_reason ON _tavro_connector_schedule
    WHEN NEW.paused_reason IS NOT OLD.paused_reason AND NEW.pause=OLD.pause BEGIN
    UPDATE _tavro_connector_schedule SET pause=NULL WHERE connector=NEW.connector AND stream=NEW.stream; END;

-- RELEASE: The first release that numbers the changes.
CREATE TABLE _tavro_form_steps(number INTEGER PRIMARY KEY, taken_at TEXT DEFAULT (datetime('now')));
INSERT INTO _tavro_form_steps(number) VALUES (1), (2), (3), (4), (5), (6), (7), (8), (9), (10), (11), (12);
