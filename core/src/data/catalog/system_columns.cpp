#include "catalog/system_columns.h"

namespace tavro {

namespace {

// The names, types and order of these columns are a format that stored files and agents rely on.
//
// A full run takes every row without its own `_import_id` for deleted. Whatever else writes a stream's rows leaves that
// column alone, or sets it to NULL together with a fresh `_seen_at`. (StreamRuns.ChangesOfPeopleSurviveARun)
//
// `_raw` holds the whole record, and `_sync_error` may quote it, since it may be the error of a write handler. So both
// read as NULL for whoever has a column of the table hidden or masked.
// (WritebackSender.TheRawRecordDoesNotShowWhatAColumnHides)
constexpr SystemColumn kSystemColumns[] = {
    {"_source_id", "TEXT NOT NULL DEFAULT ('pending:' || lower(hex(randomblob(8))))", "TEXT", "text",
     "The provider's record ID. With _connection it is the key of this table."},
    {"_connection", "TEXT NOT NULL DEFAULT 'default'", "TEXT NOT NULL DEFAULT 'default'", "text",
     "Which account (connection) of the connector the row comes from."},
    {"_source_created_at", "TEXT", "TEXT", "text",
     "When the provider says the record was created (copied verbatim from the field the stream declares as "
     "created_at)."},
    {"_source_updated_at", "TEXT", "TEXT", "text",
     "When the provider says the record last changed (copied verbatim from the field the stream declares as "
     "updated_at)."},
    {"_source_deleted_at", "TEXT", "TEXT", "text",
     "The provider's own deleted / archived marker, when it has one (stream deleted_flag)."},
    {"_import_id", "INTEGER", "INTEGER", "integer", "The run that last wrote this row."},
    {"_loaded_at", "TEXT DEFAULT (datetime('now'))", "TEXT", "datetime", "When the row was first created here."},
    {"_updated_at", "TEXT DEFAULT (datetime('now'))", "TEXT", "datetime",
     "When a value last changed here (moves only when a value really changes)."},
    {"_seen_at", "TEXT", "TEXT", "datetime", "The last complete, clean sync that saw this record at the provider."},
    {"_sync_state", "TEXT NOT NULL DEFAULT 'synced'", "TEXT NOT NULL DEFAULT 'synced'", "text",
     "synced | pending_create | pending_update | failed | conflict (write-back)"},
    {"_sync_error", "TEXT", "TEXT", "text", "Why a sync of this record failed, or which values the provider changed."},
    {"_deleted_at", "TEXT", "TEXT", "datetime",
     "Set by a COMPLETE run that no longer returns the record; a sync never hard-deletes. The view <table>_active "
     "hides these rows."},
    {"_source_hash", "TEXT", "TEXT", "text", "Hash of the mapped provider payload at the last read."},
    {"_raw", "TEXT CHECK(_raw IS NULL OR json_valid(_raw))", "TEXT CHECK(_raw IS NULL OR json_valid(_raw))", "json",
     "The provider's JSON record, intact (opt-in per stream). Carries identity: hidden from agent lenses."},
};

}  // namespace

std::span<const SystemColumn> system_columns(bool raw) {
    const std::span all(kSystemColumns);
    return raw ? all : all.first(all.size() - 1);
}

std::optional<std::string> column_role(std::string_view name) {
    return name == "_raw" ? std::optional<std::string>("identity") : std::nullopt;
}

}  // namespace tavro
