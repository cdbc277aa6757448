#include "server/erase_command.h"

#include <fmt/format.h>

#include <algorithm>
#include <iostream>

#include "base/text.h"
#include "erasing/erase.h"
#include "server/data_folder_lock.h"
#include "server/existing_workspace.h"
#include "store/layout.h"

namespace tavro {

namespace {

constexpr int kEraseFailed = 1, kNotBegun = 2;

constexpr const char* kUsage = R"(usage: erase TEXT... [--delete TABLE-OR-FILE]...

Erases what is recorded of a person, while the server is stopped. Each TEXT is one by which they are found, such as
'ana@example.com' or 'Ana Silva'. Rows and files that hold one are listed, and go only when --delete names their table
or the file's id. docs/administration.md tells more.)";

// Absent when they make no sense.
std::optional<Erasure> erasure_of(const std::vector<std::string>& arguments) {
    Erasure erasure;
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        const bool names_deleted = *argument == "--delete";
        if (names_deleted && ++argument == arguments.end()) return std::nullopt;
        if (is_blank(*argument) || argument->starts_with("--")) return std::nullopt;
        (names_deleted ? erasure.deleted : erasure.texts).push_back(*argument);
    }
    return erasure.texts.empty() ? std::nullopt : std::optional(std::move(erasure));
}

int fail(std::string_view reason, int status) {
    std::cerr << reason << std::endl;
    return status;
}

void print(const ErasureReport& report) {
    if (!report.copy) std::cout << "There was nothing to erase.\n";
    for (const auto& [table, entries] : report.erased) std::cout << "erased in " << table << ": " << entries << '\n';
    if (report.copy) std::cout << "\nThe workspace as it was: " << report.copy->string() << '\n';
    if (report.left.empty()) {
        std::cout << "\nNothing in this workspace holds one of the texts.\n";
    } else {
        std::cout << "\nLeft, because a person decides there:\n";
        for (const auto& place : report.left) std::cout << "- " << place << '\n';
        std::cout << "\ndocs/administration.md tells what ends each of these.\n";
    }
    std::cout << "\nCopies and other workspaces may still hold one.\n" << std::flush;
}

}  // namespace

int erase(const Settings& settings, const std::vector<std::string>& arguments) try {
    const auto erasure = erasure_of(arguments);
    if (!erasure) return fail(kUsage, kNotBegun);
    const auto lock = lock_without_server(settings.data_dir);
    auto store = open_existing_workspace(settings);
    try {
        print(erase_person(store, *erasure));
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        return fail(fmt::format("Nothing was erased: {}", error.what()), kEraseFailed);
    }
} catch (const std::exception& error) {
    return fail(error.what(), kNotBegun);
}

}  // namespace tavro
