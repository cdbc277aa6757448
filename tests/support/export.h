#pragma once

#include <filesystem>
#include <string>

#include "base/files.h"
#include "support/programs.h"
#include "support/server.h"

namespace tavro::test {

// One run of `tavro-core export-space` on a data folder. The environment adds to the settings or replaces them.
struct Export {
    Export(const std::filesystem::path& data_dir, const std::filesystem::path& target, Environment environment = {})
        : file(target) {
        environment.insert({{"TAVRO_DATA_DIR", data_dir}, {"TAVRO_MASTER_KEY", kMasterKey}});
        const TempFolder logs;
        Child command({.arguments = {built_file("tavro-core"), "export-space", file},
                       .environment = environment,
                       .pipe_output = true,
                       .log = logs.path() / "errors"});
        output = command.exchange("");
        status = command.wait();
        errors = read_file(logs.path() / "errors");
    }

    // The end of the last line.
    std::string key() const { return output.substr(output.rfind(' ') + 1, 64); }

    std::filesystem::path file;
    int status;
    std::string output, errors;
};

}  // namespace tavro::test
