#include "definitions/code_authors.h"

#include <algorithm>

namespace tavro {

namespace {

// What decides where the requests of every stream go.
Json addresses(const ConnectorSpec& spec) { return {approved_members(spec), spec.mcp_url.value_or("")}; }

// The earlier stream whose code this one goes on with, which may have been renamed; null when the code is new.
const StreamSpec* origin_of_code(const ConnectorSpec& earlier, const ConnectorSpec& next, const StreamSpec& stream) {
    const auto* same = find_stream(earlier, stream.name);
    if (same) return same->code == stream.code ? same : nullptr;
    const auto renamed = std::ranges::find_if(earlier.streams, [&](const StreamSpec& other) {
        return other.code == stream.code && !find_stream(next, other.name);
    });
    return renamed == earlier.streams.end() ? nullptr : &*renamed;
}

bool contains_author(const std::vector<Author>& authors, const Author& author) {
    return std::ranges::find(authors, author) != authors.end();
}

CodeAuthors read_authors(const Json& stored) {
    CodeAuthors authors;
    for (const auto& [stream, people] : stored.items())
        for (const auto& person : people)
            authors[stream].push_back({person.at(0).get<std::string>(), person.at(1).get<std::string>()});
    return authors;
}

// Who wrote the code but can no longer read would stop a stream that ran until now, so whoever saved the version
// answers in their place.
void replace_people_who_left(db::Connection& db, CodeAuthors& authors, const Author& saver) {
    const auto has_left = [&](const Author& author) {
        return author.email != kImporter &&
               db.count("SELECT count(*) FROM _tavro_people, json_each(rights) WHERE email=? AND value='read'",
                        author.email) == 0;
    };
    for (auto& [stream, people] : authors) {
        std::erase_if(people, has_left);
        if (people.empty()) people.push_back(saver);
    }
}

// The authors of the connector's version now, by all versions up to it.
CodeAuthors authors_by_versions(db::Connection& db, const std::string& name, std::int64_t version) {
    CodeAuthors authors;
    ConnectorSpec earlier;
    Author saver;
    for (auto& row : db.query("SELECT spec, saved_by, saved_through FROM _tavro_connector_versions "
                              "WHERE name=? AND version<=? ORDER BY version",
                              name, version)) {
        ConnectorSpec spec(name, parse_json(row.view(0)).value_or(nullptr));
        saver = {row.text(1), row.text(2)};
        authors = next_code_authors(authors, earlier, spec, saver, "");
        earlier = std::move(spec);
    }
    replace_people_who_left(db, authors, saver);
    return authors;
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
        if (known != before.end() && stream.name != answered) people = known->second;
        const bool unchanged = origin && same_addresses && *origin->json == *stream.json;
        if (people.empty() || (!unchanged && !contains_author(people, author))) people.push_back(author);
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
    CodeAuthors authors;
    Author saver;
    for (auto& row : db.query("SELECT saved_by, saved_through, code_authors FROM _tavro_connector_versions "
                              "WHERE name=? AND version=?",
                              connector.name, connector.version)) {
        if (const auto stored = parse_json(row.view(2))) return read_authors(*stored);
        saver = {row.text(0), row.text(1)};
    }
    for (const auto& stream : connector.spec.streams) authors[stream.name] = {saver};
    return authors;
}

void record_code_authors(db::Connection& db) {
    struct Version {
        std::string name;
        std::int64_t number;
    };
    std::vector<Version> unrecorded;
    for (auto& row : db.query("SELECT name, version FROM _tavro_connectors JOIN _tavro_connector_versions v "
                              "USING(name, version) WHERE v.code_authors IS NULL"))
        unrecorded.push_back({row.text(0), row.integer(1)});
    for (const auto& [name, version] : unrecorded)
        db.run("UPDATE _tavro_connector_versions SET code_authors=? WHERE name=? AND version=?",
               code_authors_json(authors_by_versions(db, name, version)), name, version);
}

}  // namespace tavro
