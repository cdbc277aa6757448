#include "store/catalogue_tables.h"

#include <algorithm>

#include "base/text.h"

namespace tavro {

namespace {

using enum Reading;
using enum Importing::Merge;

// An empty definition stays of an old version of a connector: one that is missing would pass for one that changed
// nothing (connectors/write_approvals.cpp). Who saved it stays too, since they are the authors of code that names none
// (definitions/code_authors.cpp).
constexpr std::string_view kOldVersion =
    "NOT EXISTS (SELECT 1 FROM _tavro_connectors c "
    "WHERE c.name=_tavro_connector_versions.name AND c.version=_tavro_connector_versions.version)";

constexpr std::string_view kOldPolicyVersion =
    "NOT EXISTS (SELECT 1 FROM _tavro_policies p WHERE p.name=_tavro_policy_versions.name AND p.retired=0 AND "
    "_tavro_policy_versions.version IN (p.latest_version, p.active_version, p.pending_version))";

// Closed are the passwords, tokens, people, outgoing changes and names of other workspaces. The conditions of an import
// keep the file from describing an object that stays the workspace's own.
constexpr CatalogueTable kTables[] = {
    {"_tavro_form_steps"},
    {"_tavro_tables", open, {replace}, {}, {"the description of"}},
    // No tool describes a column anew.
    {"_tavro_columns",
     open,
     {replace, "table_name IN (SELECT name FROM src._tavro_tables)"},
     {.may_go = "true", .set = {"description='erased'"}},
     {"the column"}},
    {"_tavro_matviews",
     open,
     {replace, "name IN (SELECT name FROM src._tavro_tables WHERE kind='view')"},
     {},
     {"the view"}},
    {"_tavro_metrics", open, {replace}, {.may_go = "name IN (SELECT name FROM _tavro_questions)"}, {"the question"}},
    {"_tavro_metric_points", open, {append}, {.may_go = "true"}},
    {"_tavro_questions", open, {replace}, {}, {"the question"}},
    {"_tavro_checks", open, {replace}, {}, {"the check"}},
    {"_tavro_check_results", open, {}, {.may_go = "true"}},
    {"_tavro_deps",
     open,
     {replace, "kind NOT IN ('view','matview') OR object IN (SELECT name FROM src._tavro_tables)"}},
    {"_tavro_purged", open, {replace}},
    {"_tavro_import_recipes", open, {replace}, {}, {"the import recipe"}},
    // An import stores each connector anew. That can delete watermarks, and adds the row of its version.
    {"_tavro_connectors", open, {}, {}, {"the connector"}},
    {"_tavro_connector_versions",
     open,
     {keep},
     {.may_go = kOldVersion, .set = {"spec='{}'", "code_authors='{}'"}},
     {"the connector", "name"}},
    // Without them, the next run of the stream reads everything again.
    {"_tavro_watermarks", open, {replace}, {.may_go = "true"}},
    {"_tavro_history", open, {append}},
    // The links between records that earlier releases kept.
    {"_tavro_entities", closed, {replace}, {.may_go = "true"}},
    {"_tavro_entity_links", closed, {replace}, {.may_go = "true"}},
    {"_tavro_entity_provenance", closed, {replace}, {.may_go = "true"}},
    {"_tavro_entity_decisions", closed, {replace}, {.may_go = "true"}},
    {"_tavro_entity_cases", closed, {replace}, {.may_go = "true"}},
    {"_tavro_entity_merges", closed, {replace}, {.may_go = "true"}},

    // Stands before the people, of whom it asks who was removed. A team's policy limits what the others see, also
    // whoever has not come yet.
    {"_tavro_team_members",
     open,
     {},
     {.may_go = "email IN (SELECT email FROM _tavro_people WHERE removed_at IS NOT NULL)"},
     {"the team"}},
    {"_tavro_teams", open, {}, {}, {"the team"}},
    {"_tavro_people", closed, {}, {.may_go = "removed_at IS NOT NULL"}, {"the rights of"}},
    {"_tavro_policies", open, {}, {}, {"the access policy"}},
    {"_tavro_policy_versions", open, {}, {.may_go = kOldPolicyVersion}, {"the access policy", "name"}},
    {"_tavro_tasks", open, {}, {.may_go = "resolved_at IS NOT NULL"}},
    {"_tavro_audit", closed, {}, {.may_go = "true", .set = {"summary='erased'"}}},
    {"_tavro_feedback", closed, {}, {.may_go = "true"}},
    {"_tavro_workspaces", closed, {}, {.may_go = "true", .set = {"owner='erased'"}}},
    {"_tavro_local_workspaces"},
    {"_tavro_extensions", open},

    {"_tavro_files", open, {}, {}, {"the file", "id || ' (' || name || ')'"}},
    {"_tavro_file_blobs",
     closed,
     {},
     {},
     {"the file", "id || ' (' || (SELECT name FROM _tavro_files f WHERE f.id=_tavro_file_blobs.id) || ')'"}},
    {"_tavro_uploads", closed, {}, {.may_go = "true"}},
    {"_tavro_imports", open, {}, {.may_go = "true", .set = {"file_id='erased'"}}},
    {"_tavro_meaning", open},
    {"_tavro_meaning_dirty", open, {}, {.may_go = "true", .row = "tbl, row_key"}},
    {"_tavro_meaning_left_out", closed, {}, {.may_go = "true", .row = "tbl, row_key"}},
    {"_tavro_passages", open, {}, {.may_go = "true", .row = "tbl, row_key"}},
    {"_tavro_passage_total"},
    {"_tavro_vectors", open},
    {"_tavro_packs"},
    // Nobody enables what they cannot read, so it takes a new dry run.
    {"_tavro_transforms", closed, {}, {.may_go = "true", .set = {"dry_report=NULL, dry_hash=NULL"}}, {"the transform"}},
    {"_tavro_writeback", closed, {}, {.may_go = "true", .set = {"dry_report=NULL, dry_hash=NULL"}}},

    {"_tavro_outbox",
     closed,
     {},
     {.may_go = "status IN ('done','cancelled')", .row = "table_name, row_key"},
     {"the change on its way to a service", "id || ' of ' || table_name"}},
    {"_tavro_outbox_totals"},
    {"_tavro_versions", closed, {}, {.may_go = "true", .row = "table_name, json_array(source_id, connection)"}},
    {"_tavro_connections", open, {}, {}, {"the connection"}},
    {"_tavro_connector_secrets", closed, {}, {}, {"the secrets of the connection"}},
    {"_tavro_connector_runs", open, {}, {.may_go = "true", .set = {"error='erased'", "unmapped=NULL"}}},
    {"_tavro_connector_schedule",
     open,
     {},
     {.may_go = "true", .set = {"last_status='erased'", "paused_reason='erased'"}}},
    // The next run asks a person again what a remote tool does (remote_mcp/state.cpp).
    {"_tavro_connector_state",
     closed,
     {},
     {.may_go = "substr(stream,1,2)<>'__' OR substr(stream,1,12)='__mcp_reads '"},
     {"the connector", "connector"}},
    {"_tavro_stream_reads", closed, {}, {.may_go = "true"}},
    {"_tavro_builder", closed, {}, {.may_go = "true"}},
    {"_tavro_oauth_states"},
    {"_tavro_mcp_probe", open, {}, {.may_go = "true"}},
    {"_tavro_mcp_clients"},
    {"_tavro_mcp_oauth_states"},
    {"_tavro_mcp_catalog", open},
    {"_tavro_mcp_catalog_meta", open},
};

}  // namespace

std::span<const CatalogueTable> catalogue_tables() { return kTables; }

const CatalogueTable& catalogue_table(std::string_view name) {
    static constexpr CatalogueTable kUnknown{};
    const auto found =
        std::ranges::find_if(kTables, [&](const auto& table) { return ascii_iequals(table.name, name); });
    return found == std::end(kTables) ? kUnknown : *found;
}

}  // namespace tavro
