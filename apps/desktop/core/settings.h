#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "core/paths.h"

namespace tavro::desktop {

// What every start of the server uses. A value made without arguments holds the defaults.
struct Settings {
    // Reads the file afresh. One that is missing, broken or invalid gives the defaults as a whole and stays untouched.
    static Settings load(const Paths& paths);
    // A missing member takes its default. Absent for anything but an object whose members have the right kinds.
    static std::optional<Settings> decode(const Json& value);

    // Trimmed, with the rights in their order and "read" among them. Fails with the rule that a member breaks.
    Settings normalized() const;
    // Writes the value as it is.
    void save(const Paths& paths) const;
    Json json() const;

    std::string workspace = "default";
    std::vector<std::string> rights = {"read", "write", "schema", "destructive"};
    std::string data_dir = default_data_dir();
};

}  // namespace tavro::desktop
