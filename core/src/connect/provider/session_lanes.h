#pragma once

#include <string_view>

#include "provider/requests.h"

namespace tavro {

// Refuses a write handler's call, also a dry one, when its session connector is set to the lane "browser".
void refuse_browser_write(const ProviderCallContext& context);

// Before each request, because whoever the site is read as may have lost their rights since the run began.
void require_right_of_owner(const ProviderCallContext& context);

// One request of a session connector, masked, neither paced nor retried.
//
// A read goes over the chosen lane, or on "auto" over one lane after the other, the last winner first. A lane is
// refused when it gives no answer, a denial or a check for robots. When all are, the call fails, so that a sign-in page
// is never read as an empty list. A write handler's call goes out once and its answer is not judged, because another
// lane could repeat it.
ProviderResponse session_lane_call(ProviderCallContext& context, std::string_view method, const net::Url& url,
                                   std::string_view body);

}  // namespace tavro
