#include "telemetry/telemetry.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

using namespace std::chrono_literals;

constexpr auto kExchangeTime = 5s, kFlagPeriod = 60s;
constexpr std::size_t kWaitingEvents = 1000;
constexpr std::size_t kWhyLength = 300;
constexpr const char* kIdentity = "tavro-core";

// The allowed actions, separated by one blank each.
constexpr std::string_view kAppActions =
    "account_login account_logout workspace_create workspace_invite workspace_sso copy_connector_url "
    "menu_connect_claude menu_open_window menu_restart_engine menu_open_log save_settings open_data_folder "
    "open_log backup_now update_check update_install update_restart restart_engine relay_connect relay_replaced "
    "engine_start engine_failed menu_connect_chrome companion_pair companion_learn_start companion_learn_done "
    "companion_learn_cancel companion_share_session companion_forget_session companion_grant_site companion_fetch "
    "companion_challenge companion_update companion_popup companion_renew_session companion_sign_in "
    "companion_sign_out companion_settings companion_welcome extensions_open extension_install_start "
    "extension_install extension_remove search_offer_shown mcp_connect_start mcp_connect mcp_bring_in "
    "signin_screen_shown workspace_chosen workspace_switched workspace_menu_opened create_panel_opened "
    "mode_panel_opened_cloud mode_panel_opened_self_hosted contact_us_clicked workspace_created unlock_shown "
    "unlock recovery_key_shown recovery_key_used protect_enabled protect_disabled lock_now checklist_shown "
    "connect_claude_step_shown connector_address_copied invite_locked_shown probe_result mcp_oauth_start "
    "mcp_oauth catalog_opened catalog_search catalog_card_opened mcp_sign_in_again mcp_disconnect "
    "mcp_review_tools mcp_state_shown add_connector mcp_connect_typed settings_opened tools_step_shown "
    "tools_step_skip tools_step_continue tools_step_quit onboarding_skip onboarding_continue browser_setup "
    "tray_click_open account_logout_locked_click data_page_opened data_card_opened data_rows_opened "
    "data_ask_claude install_bridge connector_sheet_opened connector_connect";
constexpr std::string_view kConsoleActions =
    "console_open console_signin console_signout console_open_page console_save_team console_forbidden "
    "console_ask_claude console_open_policy console_catalog_opened console_catalog_search "
    "console_switch_workspace console_workspace_chosen console_catalog_card_opened";

constexpr std::string_view kOkOrError = "ok error";
struct Outcomes {
    std::string_view actions, outcomes;
};
// The actions that accept other outcomes than ok and error.
constexpr Outcomes kOutcomes[] = {
    {"unlock", "ok error cancel fallback"},
    {"mcp_oauth", "ok refused cancelled unreachable needs_setup"},
    {"probe_result", "none token error oauth_auto needs_setup unreachable oauth_preregistered_known"},
    {"add_connector", "api mcp site"},
    {"browser_setup", "connected ok error"},
    {"mcp_state_shown", "connected unreachable disconnected needs_sign_in tools_changed"},
    {"data_rows_opened", "fresh error cached"},
    {"data_card_opened data_ask_claude", "view table check question connector"},
    {"extension_install", "cancelled ok error"},
    {"connector_sheet_opened", "none oauth secrets session"},
};

bool has_word(std::string_view words, std::string_view word) {
    return !word.empty() && word.find(' ') == word.npos &&
           fmt::format(" {} ", words).find(fmt::format(" {} ", word)) != std::string::npos;
}

std::string_view outcomes_of(std::string_view action) {
    const auto found = std::ranges::find_if(kOutcomes, [&](const auto& row) { return has_word(row.actions, action); });
    return found == std::end(kOutcomes) ? kOkOrError : found->outcomes;
}

// The flag in an answer of the flags endpoint; an answer without it switches it off.
bool require_why_of(const Json& answer) {
    const auto& flag = member(member(member(answer, "flags"), "mcp_require_why"), "enabled");
    return flag.is_boolean() ? flag.get<bool>() : member(member(answer, "featureFlags"), "mcp_require_why") == true;
}

}  // namespace

Telemetry::~Telemetry() {
    stop_.raise();
    sender_.stop();
}

void Telemetry::start() {
    if (!project_) return;
    const auto period = [is_first = true]() mutable { return std::exchange(is_first, false) ? 0s : kFlagPeriod; };
    flag_reader_.emplace("telemetry", stop_.token(), period, [this] { read_flag(); });
}

void Telemetry::tool_called(std::string_view tool, std::string_view outcome, std::chrono::milliseconds duration,
                            std::string_view why) {
    capture("tool_called",
            {{"tool", tool},
             {"outcome", outcome},
             {"duration_ms", duration.count()},
             {"why", first_chars(why, kWhyLength)}},
            "core-server");
}

bool Telemetry::app_action(std::string_view action, std::string_view outcome) {
    if (!has_word(kAppActions, action) || !has_word(outcomes_of(action), outcome)) return false;
    capture("app_action", {{"action", action}, {"outcome", outcome}}, "mac-app");
    return true;
}

bool Telemetry::console_action(std::string_view action, std::string_view outcome) {
    if (!has_word(kConsoleActions, action) || !has_word(kOkOrError, outcome)) return false;
    capture("app_action", {{"action", action}, {"outcome", outcome}}, "web-console");
    return true;
}

void Telemetry::capture(const char* event, Json properties, const char* source) {
    if (!project_) return;
    properties["environment"] = project_->environment;
    properties["is_test"] = project_->environment != "production";
    properties["source"] = source;
    properties["$process_person_profile"] = false;
    const Json body = {{"api_key", project_->key},
                       {"event", event},
                       {"distinct_id", kIdentity},
                       {"properties", std::move(properties)}};
    // An analytics service that does not answer must cost neither memory nor threads.
    if (waiting_ >= kWaitingEvents) return;
    ++waiting_;
    sender_.post([this, text = json_text(body)] {
        post("/capture/", text);
        --waiting_;
    });
}

std::optional<Json> Telemetry::post(std::string_view path, const std::string& body) {
    try {
        const auto answer = http_.send({.method = "POST",
                                        .url = project_->address + std::string(path),
                                        .headers = {{"content-type", "application/json"}},
                                        .body = body,
                                        .timeout = kExchangeTime,
                                        .cancel = stop_.token()});
        return parse_json(answer.body);
    } catch (const Error&) {
        // Telemetry never fails anybody, and nobody waits for it.
        return std::nullopt;
    }
}

void Telemetry::read_flag() {
    const Json body = {{"api_key", project_->key}, {"distinct_id", kIdentity}};
    if (const auto answer = post("/flags/?v=2", json_text(body))) require_why_ = require_why_of(*answer);
}

}  // namespace tavro
