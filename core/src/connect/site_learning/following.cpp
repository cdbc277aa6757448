// Starting a demonstration, following it and stopping it.

#include <fmt/format.h>

#include "base/text.h"
#include "hub/sites.h"
#include "link/browser.h"
#include "site_learning/shown_recording.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestGoal = 300, kMostGestureLines = 12;

constexpr const char* kNoBrowser =
    "no browser is connected for this person. Tavro Companion (the Chrome extension) must be installed and signed in "
    "to Tavro, with Chrome open. Ask the person; nothing was opened.";

constexpr const char* kAfterStart =
    "The site is opening in the person's Chrome (they may be asked once to allow the site). They sign in if needed, do "
    "the thing once, then press Done in the Tavro bar. You click nothing. Tell the person in ONE short sentence: sign "
    "in if needed, do the thing once, press Done; and switch on \"Use my session\" in the bar if the connector should "
    "also run when Chrome is closed (otherwise it runs through their browser). Then call site_learn_status(session) in "
    "a loop until phase=done.";

std::string next_step(const LearnSession& session) {
    switch (session.phase) {
        case LearnPhase::waiting_grant:
            return "waiting for the person to allow the site in Chrome (one click). Call site_learn_status again.";
        case LearnPhase::recording:
            return "KEEP GOING: this is LIVE and not finished. Do not stop and do not message the person. Read the new "
                   "gestures above, say what you understood with site_learn_note, look at the exchanges "
                   "(site_learn_calls / site_learn_call) to prepare the connector, then call site_learn_status again, "
                   "as is. Only talk to the person when phase=done. You may not try requests before phase=done.";
        case LearnPhase::done:
            return fmt::format(
                "the person pressed Done. Build the connector '{}' ONE ACTION AT A TIME, most useful first: "
                "site_learn_note with status building, site_learn_try to see real answers, then "
                "connector_scaffold(template=session_scrape) + table_define + connector_define (auth.kind=session) + "
                "connector_test + connector_run(dry_run=true). Put `browser_profile` (this answer) into the "
                "definition as `client_headers`, as is: the connector then sends what the site's own page sends (same "
                "User-Agent, language, Origin, Referer), which is what keeps a site from refusing an unknown client "
                "(HTTP 403). Nothing personal in a definition (ids, emails, tokens): all parameters.",
                session.connector);
        case LearnPhase::cancelled:
            break;
    }
    return "the person cancelled. Nothing was kept; ask what they want instead.";
}

// Where the gestures end that the next answer shows. The others wait for the one after it.
std::size_t end_of_shown(const LearnSession& session) {
    if (session.phase != LearnPhase::recording && session.phase != LearnPhase::done) return session.seen;
    return std::min(session.recording.gestures.size(), session.seen + kMostGestureLines);
}

std::string new_gestures(const LearnSession& session, const ShownRecording& shown) {
    const auto end = end_of_shown(session), all = session.recording.gestures.size();
    if (end == session.seen) return "";
    auto text = fmt::format("new since your last look ({} gesture(s)):", all - session.seen);
    for (auto i = session.seen; i < end; ++i) text += "\n" + shown.gesture_line(i);
    if (end < all) text += fmt::format("\n… {} more: look again to see them", all - end);
    return text;
}

Json understood(const LearnSession& session) {
    Json lines = Json::array();
    for (const auto& note : session.notes) lines.push_back(fmt::format("{} [{}]", note.name, note.status));
    return lines;
}

}  // namespace

Json site_learn_start(BrowserHub& hub, const std::string& person, std::string_view site, std::string_view goal,
                      std::string_view connector, const OpenCommand& open) {
    const auto address = site_address(site, hub.limits.local_addresses);
    if (!hub.hub_has_browser(person)) throw Error(kNoBrowser);
    LearnSession session{.url = address.origin() + "/",
                         .site = site_of_host(address),
                         .goal = std::string(first_chars(goal, kLongestGoal)),
                         .connector = std::string(connector)};
    if (connector.empty()) session.connector = "site_" + replace_all(replace_all(session.site, "-", "_"), ".", "_");
    const auto id = hub.learn_sessions.add(person, session);
    if (open.starts_applications) open.start({"-a", "Google Chrome"});
    hub.hub_send(person, {{"t", "learn_start"}, {"session", id}, {"site", session.url}, {"goal", session.goal}});
    return {{"session", id},
            {"site", session.url},
            {"connector", session.connector},
            {"phase", phase_word(session.phase)},
            {"next", kAfterStart}};
}

Json site_learn_status(BrowserHub& hub, const std::string& person, std::string_view workspace, const std::string& id,
                       bool wait, const std::stop_token& cancel) {
    auto& sessions = hub.learn_sessions;
    const auto session = wait ? sessions.wait_for_news(person, id, cancel) : sessions.learn_session_get(person, id);
    const auto& recording = session.recording;
    const ShownRecording shown(session);
    const auto gestures = new_gestures(session, shown);
    const auto mark_seen = [&](LearnSession& live) { live.seen = std::max(live.seen, end_of_shown(session)); };
    if (!gestures.empty()) sessions.change(person, id, mark_seen);
    return {{"session", id},
            {"phase", phase_word(session.phase)},
            {"site", session.url},
            {"goal", session.goal},
            {"connector", session.connector},
            {"recorded",
             {{"exchanges", recording.exchanges.size()},
              {"about_the_site", recording.exchanges_of_site()},
              {"gestures", recording.gestures.size()}}},
            {"new_gestures", gestures},
            {"understood", understood(session)},
            {"tried", session.tried},
            {"shared_session", hub.shared_sessions.shares_for_site(person, workspace, session.site)},
            {"browser_profile", shown.browser_profile()},
            {"next", next_step(session)}};
}

Json site_learn_stop(BrowserHub& hub, const std::string& person, const std::string& id) {
    hub.learn_sessions.change(person, id, [](LearnSession& session) {
        if (session.phase != LearnPhase::done) session.phase = LearnPhase::cancelled;
    });
    hub.hub_send(person, {{"t", "learn_stop"}, {"session", id}});
    return {{"session", id}, {"closed", true}};
}

Json learn_session_brief(BrowserHub& hub, const std::string& person, const std::string& id) {
    const auto session = hub.learn_sessions.find(person, id);
    if (!session) return nullptr;
    Json notes = Json::array();
    for (const auto& note : session->notes)
        notes.push_back({{"title", note.title}, {"status", note.status}, {"keep", true}});
    return {{"id", id},
            {"phase", phase_word(session->phase)},
            {"site", session->url},
            {"gestures", session->recording.gestures.size()},
            {"exchanges", session->recording.exchanges_of_site()},
            {"notes", std::move(notes)}};
}

}  // namespace tavro
