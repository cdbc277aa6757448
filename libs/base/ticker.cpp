/*
 * Loops on its own thread until sleep_for returns false. The thread is the last member, so it
 * starts after the flag exists and is joined before the flag goes.
 */
#include "base/ticker.h"

#include <spdlog/spdlog.h>

namespace tavro {

Ticker::Ticker(const char* name, std::stop_token stop, std::function<std::chrono::milliseconds()> period,
               std::function<void()> work)
    : stop_(std::move(stop)), thread_([this, name, period = std::move(period), work = std::move(work)] {
          while (sleep_for(stop_.token(), period())) {
              try {
                  work();
              } catch (const std::exception& error) {
                  spdlog::error("{}: {}", name, error.what());
              }
          }
      }) {}

}  // namespace tavro
