#include "sign_in/lasting_tokens.h"

#include "base/crypto.h"
#include "base/time.h"

namespace tavro {

namespace {

using Duration = Clock::duration;

// A token of an hour would otherwise be near its end from the start.
Duration last_part_of(Duration lifetime) { return std::min<Duration>(lifetime / 4, std::chrono::days(3)); }

std::string minute_text(Clock::time_point moment) {
    return utc_text(moment).substr(0, std::string_view("2027-01-31 09:30").size());
}

}  // namespace

ConnectorSecrets lasting_sign_in(const TokenAnswer& answer) {
    const auto who = answer.subject.empty() ? kNobodyNamed + random_hex(8) : answer.subject;
    if (!answer.refresh_token.empty()) return {{kSignedInAs, who}, {kRefreshToken, answer.refresh_token}};
    ConnectorSecrets tokens = {{kSignedInAs, who}, {kAccessToken, answer.access_token}};
    if (answer.end_known) {
        const auto lifetime = std::chrono::floor<std::chrono::seconds>(answer.lifetime);
        const auto end = Clock::now() + lifetime;
        tokens[kAccessEnd] = minute_text(end);
        tokens[kAccessEndNears] = minute_text(end - last_part_of(lifetime));
    }
    return tokens;
}

void forget_lasting_sign_in(db::Connection& db, std::string_view connector, std::string_view connection) {
    connection_secrets_remove(db, connector, connection,
                              {kSignedInAs, kRefreshToken, kAccessToken, kAccessEnd, kAccessEndNears});
}

AccessToken stored_access_token(const ConnectorSecrets& secrets) {
    const auto end = parse_moment(sign_in_end(secrets).value_or(""));
    return {.value = secret_value(secrets, kAccessToken),
            .usable_until = end ? deadline_after(*end - current_moment()) : Deadline::max(),
            .end_known = end.has_value()};
}

}  // namespace tavro
