#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "db/connection.h"

// What lasts from one run of a stream to the next. A read that fails is an error, never "none": a run without its
// watermark would read everything and overwrite it.
namespace tavro {

// One stream on one connection.
struct StreamKey {
    std::string connector;
    std::string stream;
    std::string connection;
};

// The greatest cursor value of the last clean run that was asked to advance it.
struct Watermark {
    std::string value;
    // How much earlier the next run must ask, since that run may have missed changes that came while it read.
    std::chrono::seconds overlap{0};
};
std::optional<Watermark> watermark_read(db::Connection& db, const StreamKey& key);
void save_watermark(db::Connection& db, const StreamKey& key, const Watermark& watermark);

// What the stream's code keeps with `ctx.state.set`.
std::optional<std::string> stream_state_read(db::Connection& db, const StreamKey& key);
void save_stream_state(db::Connection& db, const StreamKey& key, std::string_view value);

// The connector's version in the newest dry run of the stream that ended "ok". Real runs and schedules need it to be
// the current one.
std::optional<std::int64_t> last_clean_dry_run_version(db::Connection& db, std::string_view connector,
                                                       std::string_view stream);

}  // namespace tavro
