#include "sign_in/oauth_states.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "db/stored_times.h"

namespace tavro {

namespace {

constexpr const char* kLife = "'10 minutes'";
const std::string kOver = sql::is_over("expires_at", kLife);

}  // namespace

std::string save_oauth_state(db::Connection& db, std::string_view workspace, const PendingSignIn& sign_in) {
    auto state = std::string(workspace) + "." + random_hex(18);
    db.run("DELETE FROM _tavro_oauth_states WHERE " + kOver);
    db.run(fmt::format("INSERT INTO _tavro_oauth_states(state,connector,connection,verifier,prompt,expires_at) "
                       "VALUES(?,?,?,?,?,datetime('now','+' || {}))",
                       kLife),
           state, sign_in.connector, sign_in.connection, sign_in.verifier, sign_in.prompt);
    return state;
}

bool is_known_oauth_state(db::Connection& db, std::string_view state) {
    return db.count("SELECT count(*) FROM _tavro_oauth_states WHERE state=? AND NOT " + kOver, state) > 0;
}

bool is_signing_in(db::Connection& db, std::string_view connector, std::string_view connection) {
    return db.count("SELECT count(*) FROM _tavro_oauth_states WHERE connector=? AND connection=? AND NOT " + kOver,
                    connector, connection) > 0;
}

std::optional<PendingSignIn> take_oauth_state(db::Connection& db, std::string_view state) {
    std::optional<PendingSignIn> sign_in;
    for (auto& row : db.query("DELETE FROM _tavro_oauth_states WHERE state=? AND NOT " + kOver +
                                  " RETURNING connector, connection, verifier, prompt",
                              state))
        sign_in = {row.text(0), row.text(1), row.text(2), row.text(3)};
    return sign_in;
}

}  // namespace tavro
