#include "hub/shared_sessions.h"

#include <algorithm>

#include "base/text.h"
#include "hub/sites.h"
#include "link/token_answer.h"

namespace tavro {

namespace {

// Browsers keep some 200 cookies for a site. Each one is searched for in every answer of that site.
constexpr std::size_t kMostEntries = 1000;
constexpr std::size_t kMostOfPerson = 100, kMostBytesOfPerson = 16'000'000;

auto shared_for(std::string_view workspace, std::string_view host) {
    return [=](const auto& session) { return session->workspace == workspace && session->host == host; };
}

bool is_too_much(const std::vector<std::shared_ptr<const SharedSession>>& sessions) {
    std::size_t bytes = 0;
    for (const auto& session : sessions)
        bytes += session->host.size() + session->cookies.size() + session->headers.size();
    return sessions.size() > kMostOfPerson || bytes > kMostBytesOfPerson;
}

}  // namespace

std::optional<SharedSession> read_shared_session(std::string workspace, JsonView message, net::LocalAddresses local) {
    const auto address = net::parse_secure_address(message.text("site"), local);
    const Json& cookies = message.object("cookies");
    const Json& headers = message.object("headers");
    if (!address || cookies.size() > kMostEntries || headers.size() > kMostEntries) return std::nullopt;
    SharedSession session{std::move(workspace), host_name(*address), json_text(cookies), json_text(headers)};
    if (std::max(session.cookies.size(), session.headers.size()) > kLongestToken) return std::nullopt;
    return session;
}

void SharedSessions::add(const std::string& person, SharedSession session) {
    const std::lock_guard lock(mutex_);
    auto& sessions = by_person_[person];
    std::erase_if(sessions, shared_for(session.workspace, session.host));
    sessions.push_back(std::make_shared<SharedSession>(std::move(session)));
    while (is_too_much(sessions)) sessions.erase(sessions.begin());
}

std::shared_ptr<const SharedSession> SharedSessions::hub_shared_session(const std::string& person,
                                                                        std::string_view workspace,
                                                                        std::string_view host) {
    const std::lock_guard lock(mutex_);
    const auto& sessions = by_person_[person];
    const auto found = std::ranges::find_if(sessions, shared_for(workspace, host));
    return found == sessions.end() ? nullptr : *found;
}

void SharedSessions::hub_forget_shared_session(const std::string& person, std::string_view workspace,
                                               std::string_view host) {
    const std::lock_guard lock(mutex_);
    std::erase_if(by_person_[person], shared_for(workspace, host));
}

bool SharedSessions::shares_for_site(const std::string& person, std::string_view workspace, std::string_view site) {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(by_person_[person], [&](const auto& session) {
        return session->workspace == workspace && is_of_site(session->host, site);
    });
}

std::vector<std::string> SharedSessions::hosts(const std::string& person) {
    const std::lock_guard lock(mutex_);
    std::vector<std::string> hosts;
    for (const auto& session : by_person_[person])
        if (!contains(hosts, session->host)) hosts.push_back(session->host);
    return hosts;
}

}  // namespace tavro
