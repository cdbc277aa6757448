#pragma once

#include <string>

namespace tavro {

// The command `export-space`: writes the workspace CORE_WORKSPACE into a transfer file and prints the file's key. Gives
// the exit status: 1 when the export failed, 2 when the workspace does not open. A server may have it open meanwhile.
int export_space(const std::string& file);

}  // namespace tavro
