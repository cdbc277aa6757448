#include "state/settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "base/text.h"
#include "base/vendor.h"
#include "link/relay.h"
#include "net/url.h"

namespace tavro {

namespace {

using namespace std::chrono;

constexpr std::int64_t kNoBound = std::numeric_limits<std::int64_t>::max();

// What a number gives that a variable does not take.
enum class Outside { nearest, fallback, fallback_if_less };

class Variables {
  public:
    explicit Variables(const Environment& environment) : environment_(environment) {
        for (const auto& [name, value] : environment)
            if ((name.starts_with("TAVRO_") || name.starts_with("CORE_")) && !valid_utf8(value))
                misread_.push_back(fmt::format("{} is not valid UTF-8, and counts as not set", name));
    }

    // Absent when the variable is unset or not valid UTF-8.
    std::optional<std::string> text(const std::string& name) const {
        const auto found = environment_.find(name);
        return found == environment_.end() || !valid_utf8(found->second) ? std::nullopt : std::optional(found->second);
    }
    std::string text(const std::string& name, std::string_view fallback) const {
        return text(name).value_or(std::string(fallback));
    }

    // Absent for any other text than these. `words` are those that the documents give for this variable.
    std::optional<bool> on_or_off(const std::string& name, std::string_view words) {
        const auto given = text(name, "");
        if (given == "1" || given == "on" || given == "true") return true;
        if (given == "0" || given == "off" || given == "false") return false;
        if (!given.empty()) misread_.push_back(fmt::format("{} is '{}': write {}", name, given, words));
        return std::nullopt;
    }
    // For what no other word may switch on. The word may be the master key, so it is not told.
    bool is_one(const std::string& name) {
        const auto given = text(name, "");
        if (!given.empty() && given != "0" && given != "1")
            misread_.push_back(fmt::format("{} is neither 1 nor 0: only 1 switches it on", name));
        return given == "1";
    }

    // It may hold a password, so it is not told.
    std::string exact_address(const std::string& name, std::string_view fallback, std::string_view scheme = "http") {
        const auto given = text(name);
        const auto url = net::Url::parse(given.value_or(""));
        const auto secure = fmt::format("{}s", scheme);
        if (given && !given->empty() && (!url || (url->scheme() != scheme && url->scheme() != secure)))
            misread_.push_back(
                fmt::format("{} is no address with {}:// or {}://: requests to it fail", name, secure, scheme));
        return given.value_or(std::string(fallback));
    }
    std::string address(const std::string& name, std::string_view fallback) {
        return net::without_trailing_slashes(exact_address(name, fallback));
    }

    // However many digits it has. Any other text, also one with a minus, gives the fallback.
    std::int64_t number(const std::string& name, std::int64_t fallback, std::int64_t least, std::int64_t most,
                        Outside outside = Outside::nearest) {
        const auto given = text(name, "");
        const auto digits = given.substr(given.starts_with('+') ? 1 : 0);
        if (given.empty()) return fallback;
        const bool is_number = !digits.empty() && digits.find_first_not_of("0123456789") == digits.npos;
        const auto wanted = is_number ? parse_integer(digits).value_or(kNoBound) : fallback;
        const auto held = std::clamp(wanted, least, most);
        const bool takes_nearest =
            outside == Outside::nearest || (outside == Outside::fallback_if_less && wanted > least);
        const auto value = is_number && (held == wanted || takes_nearest) ? held : fallback;
        if (!is_number || value != wanted)
            misread_.push_back(fmt::format("{} is '{}', which it does not take: {} is used", name, given, value));
        return value;
    }
    template <typename Duration>
    Duration time(const std::string& name, Duration fallback, Duration least, Duration most,
                  Outside outside = Outside::nearest) {
        return Duration(number(name, fallback.count(), least.count(), most.count(), outside));
    }

    const std::vector<std::string>& misread() const { return misread_; }

  private:
    const Environment& environment_;
    std::vector<std::string> misread_;
};

std::vector<std::string> rights_in(std::string_view text) {
    std::vector<std::string> rights;
    for (const auto& piece : split(text, ','))
        if (const auto right = trim(piece); !right.empty()) rights.emplace_back(right);
    return rights;
}

ConnectorSettings connector_settings(Variables& variables) {
    ConnectorSettings settings;
    settings.attempts =
        static_cast<int>(variables.number("TAVRO_NET_ATTEMPTS", settings.attempts, 1, 10, Outside::fallback));
    settings.first_delay =
        variables.time("TAVRO_NET_BASE_MS", settings.first_delay, 1ms, milliseconds(30s), Outside::fallback_if_less);
    settings.least_schedule_minutes = variables.number("TAVRO_SCHEDULE_MIN_MINUTES", settings.least_schedule_minutes, 1,
                                                       settings.least_schedule_minutes, Outside::fallback);
    settings.first_write_delay =
        variables.time("TAVRO_WRITEBACK_BACKOFF_S", settings.first_write_delay, 0s, seconds(1h));
    settings.computing_time = variables.time("TAVRO_CODE_CPU_SECONDS", settings.computing_time, 1s, seconds(24h));
    settings.job_wait = variables.time("TAVRO_JOB_WAIT_S", settings.job_wait, 0s, seconds(365 * 24h));
    settings.mcp_timeout = variables.time("TAVRO_MCP_TIMEOUT_MS", settings.mcp_timeout, 0ms, milliseconds::max());
    settings.mcp_max_bytes = variables.number("TAVRO_MCP_MAX_BYTES", settings.mcp_max_bytes, 0, kNoBound);
    return settings;
}

std::optional<TelemetryProject> telemetry_project(Variables& variables) {
    TelemetryProject project{.key = variables.text("TAVRO_POSTHOG_KEY", ""),
                             .address = variables.address("TAVRO_POSTHOG_URL", ""),
                             .environment = variables.text("TAVRO_ENV", "production")};
    const auto wanted = variables.on_or_off("TAVRO_TELEMETRY", "off");
    if (wanted == false || project.key.empty() || project.address.empty()) return std::nullopt;
    return project;
}

}  // namespace

Settings::Settings(const Environment& environment) {
    Variables variables(environment);
    data_dir = variables.text("TAVRO_DATA_DIR", "./data");
    workspace = variables.text("CORE_WORKSPACE", "");
    if (workspace.empty()) workspace = "default";
    local = variables.is_one("CORE_LOCAL");
    key_on_input = variables.is_one("TAVRO_KEY_STDIN");
    address = variables.text("CORE_BIND", local ? "127.0.0.1" : "0.0.0.0");
    port = variables.text("CORE_PORT").value_or(variables.text("PORT", "10000"));
    public_base_url = net::without_trailing_slashes(variables.text("CORE_PUBLIC_URL", "http://127.0.0.1:" + port));
    default_rights = rights_in(variables.text("CORE_DEFAULT_RIGHTS", "read"));
    require_why = variables.on_or_off("TAVRO_REQUIRE_WHY", "1 or 0");
    parent = static_cast<pid_t>(variables.number("TAVRO_PARENT_PID", 0, 0, std::numeric_limits<pid_t>::max()));
    ready_descriptor = static_cast<int>(variables.number("TAVRO_READY_FD", -1, 0, std::numeric_limits<int>::max()));
    log_level = variables.text("TAVRO_LOG", "");

    const bool for_tests = variables.is_one("TAVRO_ALLOW_LOCAL");
    local_addresses = for_tests ? net::LocalAddresses::allowed : net::LocalAddresses::refused;
    connectors = connector_settings(variables);
    connectors.belong_to_application = parent != 0;
    writeback_tick = variables.time("TAVRO_WRITEBACK_TICK_MS", milliseconds(1s), 0ms, milliseconds(24h));
    builder_wait = variables.time("TAVRO_BUILDER_WAIT_MS", 28'000ms, 50ms, milliseconds::max());

    home = variables.text("HOME", "");
    open.program = variables.text("TAVRO_OPEN_CMD", open.program);
    open.starts_applications = local && !variables.text("TAVRO_ALLOW_LOCAL");
    companion.source = variables.text("TAVRO_COMPANION_SRC");
    const auto folder =
        std::filesystem::path(variables.text("HOME", ".")) / "Library/Application Support/Tavro Companion";
    companion.target = variables.text("TAVRO_COMPANION_DIR", folder.string());

    account_service = variables.address("TAVRO_GATEWAY_AUTH", vendor::kAccountService);
    relay = variables.exact_address("TAVRO_GATEWAY_RELAY", relay_address(account_service), "ws");
    connector_registry = variables.address("TAVRO_REGISTRY_URL", vendor::kConnectorRegistry);
    mcp_catalog.address = variables.address("TAVRO_CATALOG_URL", vendor::kCatalogService);
    mcp_catalog.refresh_period =
        variables.time("TAVRO_CATALOG_REFRESH_SECS", mcp_catalog.refresh_period, 0s, seconds(365 * 24h));
    mcp_sign_in.redirect = variables.address("TAVRO_OAUTH_CALLBACK_BASE", account_service) + "/oauth/mcp/callback";
    mcp_sign_in.client_metadata =
        variables.exact_address("TAVRO_CIMD_URL", account_service + "/oauth/client-metadata.json");
    mcp_sign_in.announced = !for_tests || !variables.is_one("TAVRO_OAUTH_SKIP_SERVICE");
    telemetry = telemetry_project(variables);
    if (for_tests) extension_registry = variables.text("TAVRO_EXT_TEST_REGISTRY", "");
    misread = variables.misread();
}

}  // namespace tavro
