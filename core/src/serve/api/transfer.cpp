/*
 * Imports an uploaded workspace into the call's store, using the key from a header. The early
 * check throws the key away, so the import reads and checks it again.
 */
#include "api/transfer.h"

#include "base/files.h"
#include "base/text.h"
#include "connectors/imported.h"

namespace tavro::api {

namespace {

constexpr std::size_t kKeyLength = 64;

std::string transfer_key(const RouteCall& call) {
    auto key = call.header("x-transfer-key");
    if (key.size() != kKeyLength || !unhex(key))
        throw Error("header x-transfer-key: the 64 hexadecimal characters printed by `tavro-core export-space`");
    return key;
}

}  // namespace

std::string transfer_key_check(ServerCall& call) {
    transfer_key(call);
    return "";
}

Answer admin_space_import(AdministratorCall& call) {
    const TransferFile file{call.request.body_file->path(), transfer_key(call)};
    // Only the exact value "1" allows overwriting; "true" or a missing parameter does not.
    Json answer = import_transfer_with_connectors(call.server.providers.connectors, call.store, file,
                                                  call.query("overwrite") == "1");
    answer["newcomers_read"] = contains(call.state.rights_of_newcomers(call.store), "read");
    // Nudged only once the import has returned, so that the indexers find the imported content.
    call.server.indexers.nudge(call.store);
    return answer;
}

}  // namespace tavro::api
