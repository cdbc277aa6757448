/*
 * Works out which authors answer for the code of each stream, and turns that list into its stored
 * JSON and back. When a definition changes, each stream of the next version is matched with an
 * earlier one by name or by code, and may take over its authors. When a stored version is read,
 * its recorded list is used if it parses; otherwise the list is rebuilt from the version history.
 */
#include "definitions/code_authors.h"

#include <algorithm>

namespace tavro {

namespace {

// What decides where the requests of every stream go.
Json addresses(const ConnectorSpec& spec) { return {approved_members(spec), spec.mcp_url.value_or("")}; }

// The earlier stream whose code this one goes on with, which may have been renamed; null when the code is new.
const StreamSpec* origin_of_code(const ConnectorSpec& earlier, const ConnectorSpec& next, const StreamSpec& stream) {
    // A stream under the same name settles the question: once its code differs the code counts as
    // new, even if another stream holds the same text.
    const auto* same = find_stream(earlier, stream.name);
    if (same) return same->code == stream.code ? same : nullptr;
    // A rename needs the old name to be gone from `next`. If `a` stays and `b` appears with the
    // same code, `b` is a copy and has no origin.
    const auto renamed = std::ranges::find_if(earlier.streams, [&](const StreamSpec& other) {
        return other.code == stream.code && !find_stream(next, other.name);
    });
    return renamed == earlier.streams.end() ? nullptr : &*renamed;
}

CodeAuthors read_authors(const Json& stored) {
    CodeAuthors authors;
    for (const auto& [stream, people] : stored.items())
        for (const auto& person : people)
            authors[stream].push_back({person.at(0).get<std::string>(), person.at(1).get<std::string>()});
    return authors;
}

// Whoever has saved the connector by that version and still reads here, or else the last who did.
std::vector<Author> savers(db::Connection& db, const Connector& connector) {
    std::vector<Author> people;
    Author last;
    // One row for each pair of person and client, the latest saver at the end, so `last` finishes
    // as the most recent pair whether or not that person still reads here.
    for (auto& row : db.query("SELECT saved_by, saved_through, saved_by=?1 OR EXISTS(SELECT 1 FROM _tavro_people, "
                              "json_each(rights) WHERE email=saved_by AND value='read') FROM _tavro_connector_versions "
                              "WHERE name=?2 AND version<=?3 GROUP BY 1, 2 ORDER BY max(version)",
                              kImporter, connector.name, connector.version)) {
        last = {row.text(0), row.text(1)};
        if (row.integer(2) != 0) people.push_back(last);
    }
    return people.empty() ? std::vector{last} : people;
}

}  // namespace

// Who saved the connector last is another question. (BorrowedSight.CodeKeepsItsAuthorWhoeverSavesTheConnector)
CodeAuthors next_code_authors(const CodeAuthors& before, const ConnectorSpec& earlier, const ConnectorSpec& next,
                              const Author& author, std::string_view answered) {
    const bool same_addresses = !earlier.is_null() && addresses(earlier) == addresses(next);
    CodeAuthors authors;
    for (const auto& stream : next.streams) {
        auto& people = authors[stream.name];
        const auto* origin = origin_of_code(earlier, next, stream);
        const auto known = origin ? before.find(origin->name) : before.end();
        // The answered stream does not take over the old list, so `people` stays empty and
        // `author` becomes its only entry below.
        if (known != before.end() && stream.name != answered) people = known->second;
        const bool unchanged = origin && same_addresses && *origin->json == *stream.json;
        // With [X] before, a save by Y keeps [X] if nothing changed, and gives [X, Y] if the
        // stream or an address did. A stream with no list to take over begins with [Y], so none is
        // left without an author.
        if (people.empty() || (!unchanged && std::ranges::count(people, author) == 0)) people.push_back(author);
    }
    return authors;
}

Json code_authors_json(const CodeAuthors& authors) {
    Json stored = Json::object();
    for (const auto& [stream, people] : authors) {
        auto& list = stored[stream] = Json::array();
        for (const auto& author : people) list.push_back({author.email, author.client});
    }
    return stored;
}

CodeAuthors code_authors(db::Connection& db, const Connector& connector) {
    const auto stored =
        db.find<std::string>("SELECT code_authors FROM _tavro_connector_versions WHERE name=? AND version=?",
                             connector.name, connector.version);
    if (const auto authors = parse_json(stored.value_or(""))) return read_authors(*authors);
    CodeAuthors authors;
    // The history tells who saved the connector but not which stream they touched, so every stream
    // gets the same list.
    for (const auto& stream : connector.spec.streams) authors[stream.name] = savers(db, connector);
    return authors;
}

}  // namespace tavro
