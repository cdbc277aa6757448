#pragma once

#include <string>
#include <string_view>

#include "net/http.h"

// The page on which every sign-in in a browser ends. It loads nothing from elsewhere.
namespace tavro {

struct ResultPage {
    std::string_view host = {};  // of the service that was signed in to; without one, only our own tile is shown
    bool ok = false;
    std::string_view title;
    std::string_view message;
    bool close = false;          // the page closes its tab
    std::string_view next = {};  // where the browser goes on by itself
};

std::string oauth_result_page(const ResultPage& page);

// The page as an answer of status 200.
net::Response oauth_result_response(const ResultPage& page);

}  // namespace tavro
