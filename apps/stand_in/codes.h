#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/json.h"

namespace tavro::stand_in {

// The codes that a browser carries back to the program that sent it. Each is good once, for ten minutes, and only for
// whoever knows the verifier of its challenge. A restart forgets them.
class OneTimeCodes {
  public:
    std::string issue(std::string challenge, Json grant);
    // What the code was issued for. A wrong verifier uses the code up too.
    std::optional<Json> redeem(const std::string& code, std::string_view verifier);

  private:
    struct Issued {
        std::string challenge;
        Json grant;
        Deadline expires;
    };
    std::mutex mutex_;
    std::map<std::string, Issued> issued_;
};

}  // namespace tavro::stand_in
