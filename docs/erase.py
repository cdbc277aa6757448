"""Erases what a workspace keeps of a person whose rows are deleted. administration.md tells when and how.

Each argument is a text to erase, in whatever capitals. What still holds one of them afterwards is listed.
"""
import hmac, pathlib, re, sys
from sqlcipher3 import dbapi2

WORKSPACE = "default"

# Two tables may have rows of the same key.
ROW = "table_name || ' ' || row_key"

# An entry goes as a whole when one of these columns holds a text.
ENTRIES = {
    "_tavro_history": [ROW, "old", "new"],
    "_tavro_check_results": ["sample"],
    "_tavro_metric_points": ["params", "result"],
    "_tavro_outbox": [ROW, "payload", "error"],
    "_tavro_versions": ["source_id"],
    "_tavro_passages": ["row_key", "speaker"],
    "_tavro_meaning_dirty": ["row_key"],
    "_tavro_feedback": ["message"],
    "_tavro_files": ["id", "name"],
    "_tavro_uploads": ["name", "person"],
}
# These columns lose their value, and the entry stays.
TEXTS = {
    "_tavro_audit": ["actor", "summary"],
    "_tavro_history": ["actor"],
    "_tavro_metric_points": ["actor"],
    "_tavro_feedback": ["person"],
    "_tavro_connector_runs": ["actor", "error"],
    "_tavro_connector_schedule": ["last_status"],
}

AUDITED = 200  # characters of each statement, the last of which may be the beginning of a text

texts = sys.argv[1:]
wanted = re.compile("|".join(map(re.escape, texts)), re.IGNORECASE)


def is_cut_in_text(value):
    beginnings = tuple(text[:length].lower() for text in texts for length in range(3, len(text)))
    return len(value) == AUDITED and value.lower().endswith(beginnings)


def holds(value):
    if isinstance(value, bytes):  # an uploaded file, which may have two bytes for each letter
        value = value.replace(b"\0", b"").decode(errors="replace")
    return isinstance(value, str) and (wanted.search(value) is not None or is_cut_in_text(value))


home = pathlib.Path.home()
master = bytes.fromhex((home / ".config/tavro/master.key").read_text())
key = hmac.new(master, f"tavro/workspace/1{WORKSPACE}".encode(), "sha256").hexdigest()
db = dbapi2.connect(str(home / f".local/share/tavro/ws/{WORKSPACE}/warehouse.db"))
db.execute(f"""PRAGMA key = "x'{key}'" """)
db.execute("PRAGMA secure_delete = ON")
db.create_function("holds", 1, holds)

for table, columns in ENTRIES.items():
    found = " OR ".join(f"holds({column})" for column in columns)
    print(table, "deleted:", db.execute(f"DELETE FROM {table} WHERE {found}").rowcount)
for table, columns in TEXTS.items():
    for column in columns:
        db.execute(f"UPDATE {table} SET {column} = 'erased' WHERE holds({column})")
db.execute("DELETE FROM _tavro_file_blobs WHERE id NOT IN (SELECT id FROM _tavro_files)")
db.execute("DELETE FROM _tavro_vectors WHERE id NOT IN (SELECT id FROM _tavro_passages)")
db.commit()
db.execute("VACUUM")  # what dropped tables left in the file

for (table,) in db.execute("SELECT name FROM pragma_table_list WHERE type = 'table' AND schema = 'main'").fetchall():
    columns = [name for (name,) in db.execute("SELECT name FROM pragma_table_info(?)", [table])]
    shown = "name" if table == "sqlite_schema" else columns[0]
    for column in columns:
        left = db.execute(f'SELECT "{shown}" FROM "{table}" WHERE holds("{column}") LIMIT 10').fetchall()
        if left:
            print(f"STILL in {table}, column {column}, of:", *(name for (name,) in left))
db.close()
