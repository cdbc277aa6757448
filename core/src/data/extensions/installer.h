#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/json.h"
#include "extensions/catalogue.h"
#include "meaning/indexers.h"
#include "net/client.h"
#include "store/store.h"

namespace tavro {

// Installs and removes extensions. At most one download of an extension runs at a time. The files serve all workspaces
// of a server, and its default workspace, the `store` of these functions, records them.
class Installer {
  public:
    Installer(std::vector<ExtensionEntry> catalogue, net::HttpClient& http, Indexers& indexers,
              std::stop_token server_stop)
        : catalogue_(std::move(catalogue)), http_(http), indexers_(indexers), server_stop_(std::move(server_stop)) {}

    // {"extensions": [...]}: each entry of the catalogue with its state and its progress.
    Json status(Store& store) const;

    // Checks the entry, starts its download and returns. Does nothing for an extension that is installed.
    void install(Store& store, std::string_view id);

    // Asks a download that runs to stop. It then ends as "not installed".
    void cancel(std::string_view id);

    // Ends its download, if one runs, and deletes its files and what was computed with them in the open workspace.
    // Others keep theirs, and use it again after the next install.
    void remove(Store& store, std::string_view id, Store& open);

  private:
    struct Download;

    // Refuses an id that the catalogue does not have.
    const ExtensionEntry& catalogued(std::string_view id) const;
    std::shared_ptr<Download> reserve(const ExtensionEntry& entry);
    void release(const std::string& id);
    void run(Store& store, Download& download);
    void save_failure(Store& store, const Download& download, const std::string& reason) const;
    void cancel_and_wait(const std::string& id);
    std::int64_t bytes_done(std::string_view id) const;

    const std::vector<ExtensionEntry> catalogue_;
    net::HttpClient& http_;
    Indexers& indexers_;
    const std::stop_token server_stop_;

    // Held for the whole of a removal, so that no download begins in the folders that it deletes.
    std::mutex removal_mutex_;
    mutable std::mutex mutex_;
    std::condition_variable download_ended_;
    // An id stands here from before anything is written for its download until its outcome is saved.
    std::map<std::string, std::shared_ptr<Download>, std::less<>> downloads_;
    BlockingPool pool_;
};

// Turns the downloads of an earlier run into failures and removes their files. A failure is logged.
void recover_extensions_at_start(Store& store);

}  // namespace tavro
