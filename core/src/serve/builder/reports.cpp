/*
 * Takes the reports that move a builder session from phase to phase. `builder_advance` opens the
 * transaction, `take_report` compares the report's kind with the session's present task, and the
 * function listed for it in `kReports` checks the result against the stored connector, writes the
 * session's state and sets the next phase. A report that does not hold is answered with an Error,
 * which leaves the phase as it was. A check that fails may first need a question to the provider,
 * which is asked before the transaction opens and travels along in `Report`.
 */
#include "builder/turns.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/text.h"
#include "builder/access.h"
#include "builder/built_connector.h"
#include "builder/texts.h"
#include "connections/connections.h"
#include "provider/providers.h"
#include "runs/run_result.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestNote = 240, kLongestSiteNote = 200, kMostUnmapped = 80;

// One report, inside the transaction that stores it.
struct Report {
    const BuilderCall& call;
    db::Connection& db;
    BuilderSession& session;
    JsonView result;
    const std::optional<ConnectionSnapshot>& refused;  // by the provider, when a check failed
};

// How a report that was taken ends. With neither member the session has moved on and the caller
// has nothing special to say. `reply` is text for the agent. `refusal` becomes an Error too, but
// after the transaction, so that what was written to the session before it is kept.
struct Outcome {
    std::optional<std::string> reply = {};
    std::optional<std::string> refusal = {};  // given after the session is saved
};

// Compares each column with its source path in the form `ascii_words` gives. For the source
// "address.city" a column may be named after "city" alone or after the whole path, which leaves a
// way out when two paths end in the same word. All misnamed columns are gathered, so that one
// answer names them all.
std::vector<std::string> builder_mapping_misnamed(const StreamSpec& stream) {
    std::vector<std::string> faults;
    for (const auto& [column, source] : stream.paths->items()) {
        const auto path = text_or_empty(source);
        const auto last_part = ascii_words(split(path, '.').back()), whole = ascii_words(path);
        if (column != last_part && column != whole)
            faults.push_back(fmt::format("'{}' (from '{}') should be '{}' or '{}'", column, path, last_part, whole));
    }
    return faults;
}

// A connector's tables are the provider's own model, read in batches.
void check_modelled_on_the_api(const StreamSpec& stream, std::string_view connector, std::string_view entity) {
    if (const auto& name = stream.name; name != entity) {
        throw Error(
            fmt::format("the stream must be named '{}' (the object as the API names it), not '{}'", entity, name));
    }
    if (const auto table = entity_table(connector, entity); stream.target_table != table) {
        throw Error(
            fmt::format("the target_table must be '{}' (<connector>_<object as the API names it>), not '{}': the "
                        "tables of a connector are the tool's own model",
                        table, stream.target_table));
    }
    if (stream.batching.strategy.empty()) {
        throw Error(fmt::format(
            "the stream '{}' must declare how it gets many records per call: `batching: {{strategy: 'bulk_endpoint' | "
            "'list_page' | 'export_job' | 'per_record', page_size?, why? (required for per_record)}}` (`do: {{op: "
            "'stream_set', ...}}`). Batch first, one by one last: see the golden rule in the task.",
            entity));
    }
    if (const auto faults = builder_mapping_misnamed(stream); !faults.empty()) {
        throw Error(
            fmt::format("every column must be named as the API names the property it comes from: {}. Fix the mapping "
                        "(`do: {{op: 'stream_set', ...}}`), then report again.",
                        join(faults, "; ")));
    }
}

Json unmapped_properties(JsonView result) {
    Json unmapped = Json::array();
    for (JsonView entry : result.list("unmapped")) {
        const auto property = entry.maybe_text("property");
        // Entries without a property are passed over and do not count towards the limit. Once 80
        // are kept, the rest are left out without an error, and both texts are cut, which bounds
        // what a report can add to the session's state.
        if (!property || unmapped.size() == kMostUnmapped) continue;
        unmapped.push_back(
            {{"property", first_chars(*property, 60)}, {"reason", first_chars(entry.text("reason"), 120)}});
    }
    return unmapped;
}

// The members that an entity's status gains when it is done.
Json built_entity(const Report& report, std::string_view entity) {
    // Apart from the stream's name and the unmapped properties, the members come from the stored
    // connector and not from the report. It is read through the transaction's connection, and a
    // stream that was not saved or breaks the modelling rules throws before the entity's status is
    // touched.
    const auto& name = report.session.connector;
    const auto connector = built_connector(report.db, report.session.connector);
    if (!connector) {
        throw Error(fmt::format(
            "the connector '{}' does not exist yet: create it with `do: {{op: 'define', spec: {{...}}}}`, then report",
            name));
    }
    const auto stream_name = report.result.text("stream");
    const auto* found = find_stream(connector->spec, stream_name);
    if (!found) {
        throw Error(fmt::format(
            "the connector '{}' has no stream '{}': save it (`do: {{op: 'define' | 'stream_set', ...}}`), then report",
            name, stream_name));
    }
    const auto& stream = *found;
    check_modelled_on_the_api(stream, name, entity);
    return {{"stream", stream_name},
            {"table", stream.target_table},
            {"columns", stream.mapping.size()},
            {"unmapped", unmapped_properties(report.result)},
            {"raw", stream.raw},
            {"batching", *stream.batching.json}};
}

// The entity just reported is the head of the queue. From [a, b] the queue becomes [b] with b as
// current, and the phase stays as it is. From [b] it becomes empty, current becomes null, and the
// statuses decide what follows.
Outcome go_to_next_entity(db::Connection& db, BuilderSession& session) {
    auto queue = session.view().texts("queue");
    if (!queue.empty()) queue.erase(queue.begin());
    session.state["queue"] = queue;
    session.state["current"] = queue.empty() ? Json() : Json(queue.front());
    if (!queue.empty()) return {};

    const auto is_done = [](JsonView status) { return status.text("state") == "done"; };
    // One built entity is enough to go on, even if the others failed. With none there would be
    // nothing to check, so the choice opens again.
    if (std::ranges::none_of(session.view().object("entity_status"), is_done)) {
        session.state["phase"] = "entity_choice";
        return {.reply = "Nothing could be built: the person chooses again (or gives up)."};
    }
    check_or_ask_for_secrets(db, session);
    return {};
}

Outcome take_entity(const Report& report) {
    auto& session = report.session;
    const auto current = session.view().text("current"), status = report.result.text("status");
    // A report without an entity is refused as well, since a missing text equals no name. This
    // keeps a late report for the previous entity from being booked on the current one.
    if (report.result.maybe_text("entity") != current)
        throw Error(fmt::format("result.entity must be '{}' (the one being built now)", current));
    if (status != "done" && status != "failed") throw Error("result.status: done or failed");

    // The entry is built in full before it replaces the old one. Nothing of an earlier attempt is
    // carried over, so an efficiency measured before is gone until the next check.
    Json entry = {{"state", status}, {"note", first_chars(report.result.text("note"), kLongestNote)}};
    if (status == "done") entry.update(built_entity(report, current));
    Json statuses = session.view().object("entity_status");
    statuses[current] = std::move(entry);
    session.state["entity_status"] = std::move(statuses);
    session.log(fmt::format("{}: {}", current, status));
    return go_to_next_entity(report.db, session);
}

// Notes with each built entity how its last dry run fared. Gives a line for each that asked for its records one by one.
std::vector<std::string> measure_efficiency(const Report& report) {
    // A missing connector or stream is no error here: the strategy is then empty, and the dry run
    // is still measured.
    const auto connector = built_connector(report.db, report.session.connector);
    std::vector<std::string> slow;
    Json statuses = report.session.view().object("entity_status");
    for (auto& status : statuses) {
        const auto name = built_stream(status);
        if (!name) continue;
        const auto* stream = connector ? find_stream(connector->spec, *name) : nullptr;
        const auto strategy = stream ? stream->batching.strategy : "";
        // The newest dry run counts, whether or not it was complete, and `efficiency_report` is
        // told which. A stream without a dry run gives no row, so its status is left alone and it
        // cannot count as slow.
        for (auto& run :
             report.db.query("SELECT coalesce(fetched,0), coalesce(http_calls,0), complete FROM _tavro_connector_runs "
                             "WHERE connector=? AND stream=? AND dry_run=1 ORDER BY id DESC LIMIT 1",
                             report.session.connector, *name)) {
            const auto records = static_cast<std::size_t>(run.integer(0));
            const auto calls = static_cast<std::size_t>(run.integer(1));
            const auto measured = efficiency_report(records, calls, strategy, run.integer(2) == 1);
            status["efficiency"] = {{"records_per_call", measured.at("records_per_call")},
                                    {"verdict", measured.at("verdict")}};
            // A run of 200 calls for 200 records with the verdict "unit" adds "<stream>: 200 calls
            // for 200 record(s)" to the refusal.
            if (measured.at("verdict") == "unit")
                slow.push_back(fmt::format("{}: {} calls for {} record(s)", *name, calls, records));
        }
    }
    report.session.state["entity_status"] = std::move(statuses);
    return slow;
}

std::string batch_first_refusal(const std::vector<std::string>& slow) {
    return fmt::format(
        "batch first: {}. These streams ask for records one by one or in tiny pages, which cannot move a large volume "
        "fast. Look for a bulk or batch endpoint, a read of many ids, an export, the largest page size or a change "
        "filter; only if none exists, use ctx.http.many and declare batching.strategy per_record with its reason (`do: "
        "{{op: 'stream_set', ...}}`), then run the dry runs and report again.",
        join(slow, "; "));
}

// What was built may have been removed since, and a report may name what never was there.
void require_checked_streams(const Report& report) {
    // The session's built streams come first and must exist whatever the report says of them.
    // Those it lists are added unless marked failed. The test for emptiness stands before that, so
    // a report cannot stand in for streams that were not built. A name in both lists is looked up
    // twice, which does no harm.
    auto checked = report.session.built_streams();
    if (checked.empty()) throw Error("no stream is built, so there is nothing that was checked");
    for (JsonView entry : report.result.list("streams"))
        if (entry.text("status") != "failed") checked.push_back(entry.text("stream"));

    const auto connector = built_connector(report.db, report.session.connector);
    for (const auto& name : checked) {
        if (connector && find_stream(connector->spec, name)) continue;
        throw Error(fmt::format(
            "the connector '{}' has no stream '{}': save it (`do: {{op: 'stream_set', ...}}`) and check it, "
            "then report",
            report.session.connector, name));
    }
}

void require_clean_dry_runs(const Report& report) {
    // Asked for status "ok" alone, and for the built streams rather than those the report lists,
    // so leaving a stream out of the report does not spare it the dry run.
    const auto unchecked =
        streams_without_clean_dry_run(report.db, report.session.connector, report.session.built_streams());
    if (unchecked.empty()) return;
    throw Error(fmt::format(
        "the newest dry run of each stream must end as 'ok', in the connector's current version, and that of {} did not: "
        "run it (`do: {{op: 'run', stream: <name>}}`), fix what fails, and report again. What cannot work makes the "
        "status partial",
        join(unchecked, ", ")));
}

// The order matters. The streams must exist, then have clean dry runs, and then be measured. After
// that the result is stored, and the phase is chosen: "secrets" when the provider refused the
// connection, still "verify" after another failure, otherwise "done".
Outcome take_verify(const Report& report) {
    auto& session = report.session;
    const auto status = report.result.text("status");
    if (status != "ok" && status != "partial" && status != "failed")
        throw Error("result.status: ok, partial or failed");
    if (status != "failed") {
        require_checked_streams(report);
        if (status == "ok") require_clean_dry_runs(report);
        // Leaves before "verify" and the phase are written, so the session stays in its check and
        // the agent can report again. It is a refusal and not a throw because the measured
        // efficiency should be saved. A partial result is measured too.
        if (const auto slow = measure_efficiency(report); !slow.empty()) return {.refusal = batch_first_refusal(slow)};
    }
    session.state["verify"] = {{"status", status},
                               {"note", first_chars(report.result.text("note"), kLongestNote)},
                               {"streams", report.result.json("streams")}};
    session.log("Check: " + status);
    // The person may have typed other secrets by now.
    if (report.refused && still_current(report.db, *report.refused)) {
        session.state["phase"] = "secrets";
        const auto mend = session.modifies() ? "" : " " + builder_text("wrong_sign_in");
        return {.reply = builder_text("secrets_refused", {{"name", session.name}, {"mend", mend}})};
    }
    if (status == "failed") {
        return {.reply =
                    "The check failed: fix the stream (`do: {op: 'stream_set', ...}`), run the dry run again, and "
                    "report again."};
    }
    session.state["phase"] = "done";
    return {};
}

// The outcome is read from the learning session itself, not from the agent's report. Any phase but
// "done" throws, so the builder session stays in "learn" until the person has finished.
Outcome take_learn(const Report& report) {
    const auto brief = learn_session_brief(report.call.hub, report.call.caller.person.email, report.session.learn_id());
    const auto phase = JsonView(brief).text("phase");
    if (phase == "cancelled") throw Error("the person cancelled the demonstration: stop, and ask them what they want");
    if (phase != "done") {
        throw Error(
            "the person has not pressed Done yet: keep calling `do: {op: 'site_status'}` (never report before it says "
            "the phase is done)");
    }
    report.session.log("Demonstration received");
    report.session.state["phase"] = "site_build";
    return {};
}

Outcome take_site_build(const Report& report) {
    auto& session = report.session;
    const auto names = report.result.texts("streams");
    if (names.empty()) throw Error("result.streams: the names of the streams you built (at least one)");
    const auto connector = built_connector(report.db, report.session.connector);
    if (!connector) throw Error("the connector does not exist yet: `define` it first");

    // Starts from an empty object, so the statuses afterwards are those of the streams named in
    // this report. One unknown name throws before the session is changed.
    Json statuses = Json::object();
    for (const auto& name : names) {
        const auto* stream = find_stream(connector->spec, name);
        if (!stream) {
            throw Error(fmt::format("the stream '{}' is not in the connector '{}': `stream_set` it first", name,
                                    session.connector));
        }
        statuses[name] = {{"state", "done"}, {"stream", name}, {"table", stream->target_table}};
    }
    session.state["entity_status"] = std::move(statuses);
    // The status is worked out from the dry runs and not taken from the report. Streams without a
    // clean one do not hold the session back: it ends as "done" with the check marked "partial".
    const bool is_checked = streams_without_clean_dry_run(report.db, session.connector, names).empty();
    session.state["verify"] = {{"status", is_checked ? "ok" : "partial"},
                               {"note", first_chars(report.result.text("note"), kLongestSiteNote)}};
    session.log("Built: " + join(names, ", "));
    session.state["phase"] = "done";
    return {};
}

// Gives functions that return nothing the signature that `kReports` needs. They can refuse by
// throwing but have no reply of their own.
template <void (*take)(BuilderSession&, JsonView)>
Outcome take_as_it_is(const Report& report) {
    take(report.session, report.result);
    return {};
}

Outcome take_documentation(const Report& report) {
    take_docs(report.session, report.result, report.call.runs.providers.connectors.rules.addresses);
    return {};
}

struct ReportKind {
    std::string_view kind;
    Outcome (*take)(const Report&);
};

// Keyed by the kind of task. "auth_choice" and "entity_choice" belong to phases in which the
// person decides, and are there so that an answer given in the chat can be taken like a report.
constexpr ReportKind kReports[] = {
    {"docs", take_documentation},
    {"auth_methods", take_as_it_is<take_auth_methods>},
    {"auth_choice", take_as_it_is<choose_sign_in>},
    {"entities", take_as_it_is<take_entities>},
    {"entity_choice", take_as_it_is<choose_entities>},
    {"entity", take_entity},
    {"verify", take_verify},
    {"learn", take_learn},
    {"site_build", take_site_build},
};

Outcome take_report(const Report& report, std::string_view kind) {
    // The task is that of the session as loaded in the transaction, not as the caller saw it. A
    // report sent twice is therefore harmless: after the first "learn" the phase is "site_build",
    // and the second gets this reply.
    const auto expected = std::ranges::find(kReports, report.session.task(), &ReportKind::kind);
    if (expected == std::end(kReports) || kind != expected->kind) {
        return {.reply = fmt::format("That report was not expected now (the task is '{}'): nothing changed.",
                                     report.session.task_or_waiting())};
    }
    return expected->take(report);
}

bool tells_of_failed_check(const BuilderSession& session, JsonView report) {
    return session.is_in("verify") && report.text("kind") == "verify" && report["result"].text("status") == "failed";
}

}  // namespace

// Gives the agent's reply, or nothing when the session has simply moved on. `reported` is the
// session as it was before the report, and `session` inside the transaction is the one that
// changes.
std::optional<std::string> builder_advance(const BuilderCall& call, const BuilderSession& reported, JsonView report) {
    // The provider is asked before the transaction.
    const auto refused = tells_of_failed_check(reported, report) ? refused_connection(call, reported) : std::nullopt;
    // Declared outside the transaction because the refusal is thrown after it. Thrown inside, it
    // would take the measured efficiency with it.
    Outcome outcome;
    builder_session_change(call, reported.id, [&](db::Connection& db, BuilderSession& session) {
        outcome = take_report({call, db, session, report["result"], refused}, report.text("kind"));
        if (!outcome.refusal) session.polls = 0;
    });
    if (outcome.refusal) throw Error(*outcome.refusal);
    // What is reported while the person decides is their answer.
    if (!outcome.reply && !reported.phase().is_agents_turn()) {
        // Judged by the phase before the report, since the answer itself has moved the session on.
        // A report that got a reply is not recorded as an answer.
        record_audit(call.caller.store, call.caller.person.email, "connector_builder_answer", "ok",
                     fmt::format("{} {}, via the chat", reported.connector, report.text("kind")));
    }
    return outcome.reply;
}

}  // namespace tavro
