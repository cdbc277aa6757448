#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "connectors/stream_progress.h"
#include "policy/caller.h"
#include "store/store.h"

// Every run, dry or real, leaves one record. It says "running" until the run closes it.
namespace tavro {

enum class RunStatus { ok, partial, failed, cancelled };
std::string_view status_word(RunStatus status);

struct OpenedRun {
    std::int64_t id;
    std::string started;  // as SQL writes a time
};
OpenedRun store_run_start(Store& store, const std::string& actor, const StreamKey& key, std::int64_t version,
                          bool dry_run);

struct RunFigures {
    RunStatus status;
    std::int64_t elapsed_ms;
    unsigned http_calls;
    std::size_t fetched;
    std::size_t rows_written;
    std::size_t rejected;
    bool complete;
    std::optional<std::string> error;
    Json net;  // of `net_stats_json`
};
void store_run_finish(Store& store, const std::string& actor, std::int64_t id, const RunFigures& figures);

struct RunFilter {
    std::optional<std::string> connector;
    std::optional<std::string> stream;
    std::int64_t limit;  // held between 1 and 200
};
// {runs}, newest first, of the streams that the person is shown. Needs `read`.
Json connector_run_list(const Caller& caller, const RunFilter& filter);

}  // namespace tavro
