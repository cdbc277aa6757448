#include "store/extension_states.h"

#include <spdlog/spdlog.h>

namespace tavro {

ExtensionState extension_state(Store& store, std::string_view id) {
    try {
        auto db = store_reader(store);
        for (auto& row : db->query("SELECT state, error FROM _tavro_extensions WHERE id=?", id))
            return {.state = row.text(0), .error = row.maybe_text(1)};
    } catch (const Error& error) {
        spdlog::warn("the state of the extension {} cannot be read: {}", id, error.what());
    }
    return {.state = std::string(kNotInstalled)};
}

void save_extension_state(db::Connection& writer, const ExtensionRecord& record) {
    writer.run(
        "INSERT OR REPLACE INTO _tavro_extensions(id, state, version, bytes_done, bytes_total, error, installed_at) "
        "VALUES(?1,?2,?3,0,?4,?5, CASE WHEN ?2='installed' THEN datetime('now') END)",
        record.id, record.state, record.version, record.bytes_total, record.error);
}

void delete_extension_state(db::Connection& writer, std::string_view id) {
    writer.run("DELETE FROM _tavro_extensions WHERE id=?", id);
}

void fail_extension_downloads(db::Connection& writer) {
    writer.run(
        "UPDATE _tavro_extensions SET state='failed', error='The download was interrupted. Install again.', "
        "bytes_done=0 WHERE state='downloading'");
}

}  // namespace tavro
