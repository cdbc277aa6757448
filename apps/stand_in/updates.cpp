#include "stand_in/updates.h"

namespace tavro::stand_in {

// The name is one segment of the path and is not decoded, so it cannot lead out of the folder.
net::Response update_file(Call& call) {
    const auto file = call.service.folder.path() / "updates" / call.path[0];
    if (std::error_code absent; !std::filesystem::is_regular_file(file, absent)) throw Refusal(404, "not found");
    const char* type = file.extension() == ".json" ? "application/json" : "application/octet-stream";
    return {.status = 200, .headers = {{"content-type", type}}, .body = read_file(file)};
}

}  // namespace tavro::stand_in
