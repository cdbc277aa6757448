#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"
#include "base/process.h"

namespace tavro {

// A page on the disk from which the person's browser goes on to an address. Every user of a machine can read the
// arguments of the programs that run on it, and an address may hold the secrets of a sign-in. So a browser is started
// with this page, which only its owner can read. The page is removed when this goes.
class BrowserPage {
  public:
    // Fails when the person's home folder takes no file.
    explicit BrowserPage(std::string_view address);
    ~BrowserPage();
    BrowserPage(const BrowserPage&) = delete;
    BrowserPage& operator=(const BrowserPage&) = delete;

    const std::string& address() const { return address_; }

    // The command that shows the page, by way of the program that opens things on this machine. Both it and what is
    // asked to find it are for that environment.
    std::vector<std::string> command(const std::string& opener, const Environment& environment) const;

    // Removes the pages of programs that ended without doing so.
    static void remove_abandoned();

  private:
    const std::string address_;
    const std::filesystem::path path_;
    // Locked for as long as the page is in use.
    const Descriptor file_;
};

}  // namespace tavro
