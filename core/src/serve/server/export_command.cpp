#include "server/export_command.h"

#include <fmt/format.h>

#include <iostream>

#include "server/existing_workspace.h"
#include "state/settings.h"
#include "store/attached_file.h"
#include "transfer/export.h"

namespace tavro {

namespace {

constexpr int kExportFailed = 1, kNotOpened = 2;
constexpr std::size_t kKeyBytes = 32;

int fail(const std::exception& error, int status) {
    std::cerr << error.what() << std::endl;
    return status;
}

int write_export(Store& store, const std::string& file) try {
    if (const auto warning = too_large_to_import(copy_size(*store_reader(store)))) std::cerr << *warning << std::endl;
    const auto key = random_hex(kKeyBytes);
    write_transfer_file(store, {file, key});
    std::cout << "exported: " << file << "\ntransfer key (shown once, keep it with the file): " << key << std::endl;
    if (!std::cout) throw Error("export failed: the transfer key could not be printed");
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    return fail(error, kExportFailed);
}

}  // namespace

int export_space(const Settings& settings, const std::string& file) try {
    auto store = open_existing_workspace(settings);
    return write_export(store, file);
} catch (const std::exception& error) {
    return fail(error, kNotOpened);
}

}  // namespace tavro
