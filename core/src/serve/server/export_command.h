#pragma once

#include <string>

namespace tavro {

struct Settings;

// The command `export-space`: writes the default workspace into a transfer file and prints the file's key. Gives the
// exit status: 1 when the export failed, 2 when the workspace does not open. A server may have it open meanwhile.
int export_space(const Settings& settings, const std::string& file);

}  // namespace tavro
