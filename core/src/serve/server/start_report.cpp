#include "server/start_report.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>
#include <unistd.h>

namespace tavro {

namespace {

constexpr auto kPause = std::chrono::seconds(1);

}  // namespace

void StartReport::at_work(const char* work) {
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    if (!pipe_ || now - last_ < kPause) return;
    last_ = now;
    write_line(work);
}

void StartReport::listening() {
    const std::lock_guard lock(mutex_);
    if (pipe_) write_line("");
    pipe_.close();
}

void StartReport::write_line(const char* line) {
    const auto text = fmt::format("{}\n", line);
    if (::write(pipe_.number(), text.data(), text.size()) < 0) spdlog::warn("nobody hears how the start gets on");
}

}  // namespace tavro
