#include "base/keychain.h"

#include <fmt/format.h>

#include "base/process.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr const char* kAccount = "master-key";
// The tool's exit status when there is no such item.
constexpr int kItemNotFound = 44;

// A word of the tool's command line as its own parser reads it.
std::string tool_word(std::string_view word) {
    return '"' + replace_all(replace_all(word, "\\", "\\\\"), "\"", "\\\"") + '"';
}

}  // namespace

KeychainItem keychain_find(std::string_view service) {
    const auto found =
        run_process({"security", "find-generic-password", "-s", std::string(service), "-a", kAccount, "-w"});
    if (found.status == 0) return {.secret = std::string(trim(found.output))};
    return {.absent = found.status == kItemNotFound};
}

bool keychain_add(std::string_view service, std::string_view secret) {
    // The tool reads its command from standard input: a process's arguments are visible to every user of the machine.
    const auto command =
        fmt::format("add-generic-password -s {} -a {} -l Tavro -w {}\n", tool_word(service), kAccount, secret);
    return run_process({"security", "-i"}, command).status == 0 && keychain_find(service).secret == secret;
}

}  // namespace tavro
