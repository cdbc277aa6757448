#include "erasing/places.h"

#include <algorithm>

namespace tavro {

namespace {

constexpr RecordTable kRecordTables[] = {
    {"_tavro_outbox", "status IN ('done','cancelled')", "table_name, row_key"},
    {"_tavro_versions", "true", "table_name, json_array(source_id, connection)"},
    {"_tavro_passages", "true", "tbl, row_key"},
    {"_tavro_meaning_dirty", "true", "tbl, row_key"},
    {"_tavro_meaning_left_out", "true", "tbl, row_key"},
    {"_tavro_check_results"},
    {"_tavro_metric_points"},
    {"_tavro_feedback"},
    {"_tavro_uploads"},
    {"_tavro_builder"},
    {"_tavro_mcp_probe"},
    {"_tavro_tasks", "resolved_at IS NOT NULL"},
    // Without them, the next run of the stream reads everything again.
    {"_tavro_watermarks"},
    // The next run asks a person again what a remote tool does (remote_mcp/state.cpp).
    {"_tavro_connector_state", "substr(stream,1,2)<>'__' OR substr(stream,1,12)='__mcp_reads '"},
    {"_tavro_stream_reads"},
    // A team's policy limits what its members see. Whoever has not come yet gets rights when they do.
    {"_tavro_team_members", "email IN (SELECT email FROM _tavro_people WHERE removed_at IS NOT NULL)"},
    {"_tavro_people", "removed_at IS NOT NULL"},
    // The links between records that earlier releases kept.
    {"_tavro_entities"},
    {"_tavro_entity_links"},
    {"_tavro_entity_provenance"},
    {"_tavro_entity_decisions"},
    {"_tavro_entity_cases"},
    {"_tavro_entity_merges"},
    {"_tavro_metrics", "name IN (SELECT name FROM _tavro_questions)"},
    {"_tavro_policy_versions",
     "NOT EXISTS (SELECT 1 FROM _tavro_policies p WHERE p.name=_tavro_policy_versions.name AND p.retired=0 AND "
     "_tavro_policy_versions.version IN (p.latest_version, p.active_version, p.pending_version))"},
};

// An empty definition stays of an old version of a connector: one that is missing would pass for one that changed
// nothing (connectors/write_approvals.cpp). Who saved it stays too, since they are the authors of code that names none
// (definitions/code_authors.cpp).
constexpr std::string_view kOldVersion =
    "NOT EXISTS (SELECT 1 FROM _tavro_connectors c "
    "WHERE c.name=_tavro_connector_versions.name AND c.version=_tavro_connector_versions.version)";

constexpr ErasedValue kErasedValues[] = {
    {"_tavro_audit", "summary", "summary='erased'"},
    {"_tavro_connector_runs", "error", "error='erased'"},
    {"_tavro_connector_runs", "unmapped", "unmapped=NULL"},
    {"_tavro_imports", "file_id", "file_id='erased'"},
    {"_tavro_connector_schedule", "last_status", "last_status='erased'"},
    {"_tavro_connector_schedule", "paused_reason", "paused_reason='erased'"},
    {"_tavro_connector_versions", "spec", "spec='{}'", kOldVersion},
    {"_tavro_connector_versions", "code_authors", "code_authors='{}'", kOldVersion},
    // Nobody enables what they cannot read, so it takes a new dry run.
    {"_tavro_writeback", "dry_report", "dry_report=NULL, dry_hash=NULL"},
    {"_tavro_transforms", "dry_report", "dry_report=NULL, dry_hash=NULL"},
    {"_tavro_workspaces", "owner", "owner='erased'"},
    // No tool describes a column anew.
    {"_tavro_columns", "description", "description='erased'"},
};

constexpr Subject kSubjects[] = {
    {"sqlite_schema", "the definition of", "name"},
    {"_tavro_tables", "the description of"},
    {"_tavro_columns", "the column"},
    {"_tavro_matviews", "the view"},
    {"_tavro_checks", "the check"},
    {"_tavro_questions", "the question"},
    {"_tavro_metrics", "the question"},
    {"_tavro_import_recipes", "the import recipe"},
    {"_tavro_transforms", "the transform"},
    {"_tavro_policies", "the access policy"},
    {"_tavro_policy_versions", "the access policy", "name"},
    {"_tavro_connectors", "the connector"},
    {"_tavro_connector_versions", "the connector", "name"},
    {"_tavro_connector_state", "the connector", "connector"},
    {"_tavro_connections", "the connection"},
    {"_tavro_connector_secrets", "the secrets of the connection"},
    {"_tavro_outbox", "the change on its way to a service", "id || ' of ' || table_name"},
    {"_tavro_people", "the rights of"},
    {"_tavro_team_members", "the team"},
    {"_tavro_teams", "the team"},
    {"_tavro_files", "the file", "id || ' (' || name || ')'"},
    {"_tavro_file_blobs", "the file",
     "id || ' (' || (SELECT name FROM _tavro_files f WHERE f.id=_tavro_file_blobs.id) || ')'"},
};

}  // namespace

std::span<const RecordTable> record_tables() { return kRecordTables; }

std::span<const ErasedValue> erased_values() { return kErasedValues; }

bool names_a_doer(std::string_view column) {
    return column == "actor" || column == "person" || column.ends_with("_by");
}

const Subject* subject_of(std::string_view table) {
    const auto found = std::ranges::find(kSubjects, table, &Subject::table);
    return found == std::end(kSubjects) ? nullptr : found;
}

}  // namespace tavro
