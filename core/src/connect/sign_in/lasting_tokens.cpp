#include "sign_in/lasting_tokens.h"

#include "base/time.h"

namespace tavro {

ConnectorSecrets lasting_tokens(const TokenAnswer& answer) {
    if (!answer.refresh_token.empty()) return {{kRefreshToken, answer.refresh_token}};
    ConnectorSecrets tokens = {{kAccessToken, answer.access_token}};
    if (answer.end_known) {
        const auto end = Clock::now() + std::chrono::floor<std::chrono::seconds>(answer.lifetime);
        tokens[kAccessEnd] = utc_text(end).substr(0, std::string_view("2027-01-31 09:30").size());
    }
    return tokens;
}

void forget_lasting_tokens(db::Connection& db, std::string_view connector, std::string_view connection) {
    connection_secrets_remove(db, connector, connection, {kRefreshToken, kAccessToken, kAccessEnd});
}

AccessToken stored_access_token(const ConnectorSecrets& secrets) {
    const auto end = parse_moment(sign_in_end(secrets).value_or(""));
    return {.value = secret_value(secrets, kAccessToken),
            .usable_until = end ? deadline_after(*end - current_moment()) : Deadline::max(),
            .end_known = end.has_value()};
}

}  // namespace tavro
