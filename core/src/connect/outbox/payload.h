#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// What an outbox entry sends, and what it remembers for later tries and for conflicts. Values are {column: value}.
namespace tavro {

// Which version of its record a provider has. The hash is null when only a part of that version was seen, and the time
// when the provider tells none.
struct RecordVersion {
    Json source_updated_at = nullptr;
    Json hash = nullptr;

    // Of a row with its system columns.
    static RecordVersion of(const Json& row);
    // The system columns that hold it.
    Json columns() const;
    // {source_updated_at, hash}, as a write handler reads it.
    Json json() const;

    bool operator==(const RecordVersion&) const = default;
};

// Two sets of values for the same columns.
struct ColumnChanges {
    Json before = Json::object();
    Json after = Json::object();
};

struct OutboxPayload {
    struct Content {
        Json values = Json::object();  // of the writable columns that are not null
        ColumnChanges changes = {};    // only for an update

        void set_value(const std::string& column, const Json& value);
    };

    Content latest;
    // The content of a try that the provider may have carried out. Further tries repeat it, since the provider would
    // ignore anything new under that idempotency key.
    std::optional<Content> tried = {};
    // The columns of the changes that joined since that try. They follow in an entry of their own.
    std::vector<std::string> deferred = {};
    // {column: [value]} of what changes replaced after a send had been started.
    Json superseded = Json::object();
    // The changed columns that whoever wrote them does not see as they are.
    std::vector<std::string> blind = {};
    // A send ended without telling whether the provider acted on it.
    bool may_have_acted = false;

    // These two are for an update: the record's ID, and the provider's version on which the change was made.
    std::optional<std::string> provider_id = {};
    RecordVersion base = {};
    // Of the record to which the update goes now nothing is known, so it is not sent before `fetch` or a run shows
    // that.
    bool awaits_record = false;

    // The provider has acted on the entry, which is therefore never sent again. Its answer did not show what became of
    // all values, so it is asked for its record.
    struct Answered {
        std::string provider_id;
        Json values;             // of the answer
        std::int64_t looks = 0;  // that showed an old value
    };
    std::optional<Answered> answered = {};

    // The provider's other version, after a conflict, until a person decides. Without values before a run has brought
    // it.
    struct Theirs {
        Json values = Json::object();
        RecordVersion version;
        // {column: value} of the system columns that say whether the record is deleted.
        Json deletion = Json::object();
    };
    std::optional<Theirs> theirs = {};

    const Content& to_send() const { return tried ? *tried : latest; }
    void defer(const std::string& column);
    // An earlier try that is kept already stays.
    void keep_try();
    // The next try carries all of the entry's changes.
    void forget_try();
    // For an update that goes to another record than it was made on. A handler that sends whole rows would bring there
    // what that one has in other columns.
    void await_record();

    // As `_tavro_outbox` stores it.
    std::string text() const;
};

// A member that is missing is empty, and so are all of a text that is no JSON object.
OutboxPayload parse_payload(std::string_view text);

}  // namespace tavro
