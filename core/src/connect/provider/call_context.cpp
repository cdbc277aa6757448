#include "provider/call_context.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/crypto.h"
#include "base/text.h"
#include "sign_in/sessions.h"

namespace tavro {

namespace {

constexpr std::size_t kMostMaskedTexts = 10'000;
constexpr std::chrono::seconds kShortestPreparation{1}, kLongestPreparation{600};
constexpr const char* kMaskedBody =
    "not sent: the body has `***` where the service keeps a text that holds one of the connection's secrets, and would "
    "overwrite it. Send only what changes, or leave that member out";

void add_session(std::vector<std::string>& secrets, const ConnectionSnapshot& snapshot) {
    for (const auto& [name, value] : session_cookies(snapshot)) secrets.push_back(value);
    for (const auto& [name, value] : session_headers(snapshot)) {
        secrets.push_back(value);
        // A site repeats its token without the word "Bearer".
        if (ascii_iequals(name, "authorization")) secrets.push_back(value.substr(value.rfind(' ') + 1));
    }
}

// The Base64 text of the user and password of a connection with basic authentication.
std::string basic_credentials(const ConnectionSnapshot& snapshot) {
    return base64(snapshot.auth_secret(&AuthSpec::user_secret) + ":" +
                  snapshot.auth_secret(&AuthSpec::password_secret));
}

// Digits stand all over a key, and at most at one or two places of a name.
bool is_like_a_key(std::string_view text) {
    std::size_t numbers = 0;
    for (std::size_t i = 0; i < text.size(); ++i) numbers += is_digit(text[i]) && (i == 0 || !is_digit(text[i - 1]));
    return text.size() >= 16 && numbers >= 3 && text.find_first_of("@ ") == text.npos;
}

// A login name stands in many records. Some services take a key in its place, beside a password that means nothing.
bool is_login_name(const ConnectionSnapshot& snapshot, std::string_view secret) {
    const auto& auth = snapshot.auth();
    if (secret != auth.user_secret || secret == auth.password_secret) return false;
    const auto name = secret_value(snapshot.secrets, secret);
    return !is_like_a_key(name) &&
           snapshot.auth_secret(&AuthSpec::password_secret).size() >= SecretMask::kShortestSecret;
}

std::vector<std::string> secrets_of(const ConnectionSnapshot& snapshot) {
    std::vector<std::string> secrets;
    for (const auto& [name, value] : snapshot.secrets)
        if (!is_login_name(snapshot, name) && std::ranges::count(kOpenEntries, name) == 0) secrets.push_back(value);
    if (sign_in_kind(snapshot.spec()) == SignInKind::basic) secrets.push_back(basic_credentials(snapshot));
    if (uses_session(snapshot.spec())) add_session(secrets, snapshot);
    return secrets;
}

}  // namespace

ProviderCallContext::ProviderCallContext(Providers& providers, Store& store, ConnectionSnapshot snapshot,
                                         std::string person, std::stop_token cancel, std::optional<WriteContext> write)
    : providers(providers),
      store(store),
      snapshot(std::move(snapshot)),
      net_key(connection_key(store, this->snapshot)),
      person(std::move(person)),
      cancel(std::move(cancel)),
      write(std::move(write)),
      mask_(std::make_shared<SecretMask>(secrets_of(this->snapshot))) {}

std::string ProviderCallContext::masked_answer(std::string_view body, bool is_json) {
    const auto mask = this->mask();
    auto shown = mask->masked(body);
    auto json = is_json && shown != body ? parse_json(body) : std::nullopt;
    // What only claims to be JSON may show a secret anywhere.
    if (!json) return shown;
    note_masked(mask->mask_json(*json));
    return json_text(*json);
}

void ProviderCallContext::note_masked(const Json& value) {
    if (value.is_structured())
        for (const auto& item : value) note_masked(item);
    if (!value.is_string() || value.text().find("***") == std::string::npos) return;
    const std::lock_guard lock(mutex_);
    if (masked_texts_.size() < kMostMaskedTexts) masked_texts_.insert(value.get<std::string>());
}

std::set<std::string, std::less<>> ProviderCallContext::masked_texts() {
    const std::lock_guard lock(mutex_);
    return masked_texts_;
}

// Whether the text holds one that was masked. A mask that stands alone is found only alone, since people write "***"
// too.
bool ProviderCallContext::holds_masked(std::string_view text) {
    if (text.find("***") == text.npos) return false;
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(masked_texts_, [&](const auto& masked) {
        return text == masked || (masked != "***" && text.find(masked) != text.npos);
    });
}

void ProviderCallContext::refuse_masked(const Json& body) {
    if (body.is_object())
        for (const auto& [name, value] : body.items()) refuse_masked(name);
    if (body.is_structured())
        for (const auto& item : body) refuse_masked(item);
    if (!body.is_string() || !holds_masked(body.text())) return;
    const std::lock_guard lock(mutex_);
    refusal_ = kMaskedBody;
    throw Error(kMaskedBody);
}

std::optional<std::string> ProviderCallContext::refusal() {
    const std::lock_guard lock(mutex_);
    return refusal_;
}

void ProviderCallContext::ask_later(const std::string& address, std::chrono::seconds delay) {
    const std::lock_guard lock(mutex_);
    not_before_[address] = deadline_after(std::clamp(delay, kShortestPreparation, kLongestPreparation));
}

bool ProviderCallContext::await_turn(const std::string& address) {
    std::unique_lock lock(mutex_);
    const auto asked = not_before_.extract(address);
    lock.unlock();
    return !asked || sleep_until(cancel, asked.mapped());
}

void ProviderCallContext::record_dry_request(Json request) {
    const std::lock_guard lock(mutex_);
    dry_requests_.push_back(std::move(request));
}

Json ProviderCallContext::dry_requests() {
    const std::lock_guard lock(mutex_);
    return dry_requests_;
}

std::shared_ptr<const SecretMask> ProviderCallContext::mask() {
    if (const auto token = providers.connectors.tokens.cached(net_key)) also_mask(*token);
    const std::lock_guard lock(mutex_);
    return mask_;
}

void ProviderCallContext::also_mask(std::string_view secret) {
    const std::lock_guard lock(mutex_);
    if (mask_->covers(secret)) return;
    auto wider = std::make_shared<SecretMask>(*mask_);
    wider->add(secret);
    mask_ = std::move(wider);
}

void ProviderCallContext::also_mask(const AccessToken& token) {
    also_mask(token.value);
    also_mask(token.refresh_token);
}

net::Headers auth_header_for(const ConnectionSnapshot& snapshot, const std::string& token) {
    const auto& auth = snapshot.auth();
    switch (sign_in_kind(snapshot.spec())) {
        case SignInKind::bearer:
            return {{"Authorization", "Bearer " + snapshot.auth_secret(&AuthSpec::secret)}};
        case SignInKind::header:
            return {{auth.header, auth.prefix + snapshot.auth_secret(&AuthSpec::secret)}};
        case SignInKind::basic:
            return {{"Authorization", "Basic " + basic_credentials(snapshot)}};
        case SignInKind::login_exchange:
            return {{auth.header, auth.prefix + token}};
        case SignInKind::oauth2:
        case SignInKind::mcp_oauth:
            return {{"Authorization", "Bearer " + token}};
        case SignInKind::none:
        case SignInKind::query:
        case SignInKind::session:
            return {};
    }
    return {};
}

}  // namespace tavro
