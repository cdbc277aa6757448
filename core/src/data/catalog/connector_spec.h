#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// What a connector's definition says. `spec_members.h` reads it, and nothing else looks into its JSON by name: a member
// that is not there does not exist.
namespace tavro {

// A part of a definition as it is stored, byte for byte; null when the definition lacks it. It keeps the whole
// definition alive, and a copy of it copies no JSON.
class StoredPart {
  public:
    StoredPart() = default;
    explicit StoredPart(Json whole) : value_(std::make_shared<const Json>(std::move(whole))) {}

    const Json& operator*() const;
    const Json* operator->() const { return &**this; }
    explicit operator bool() const { return !(*this)->is_null(); }

    // What this part holds at that place.
    StoredPart at(const Json& place) const { return StoredPart(std::shared_ptr<const Json>(value_, &place)); }

  private:
    explicit StoredPart(std::shared_ptr<const Json> value) : value_(std::move(value)) {}

    std::shared_ptr<const Json> value_;
};

struct SecretSpec {
    std::string name;
    std::optional<std::string> label, help;
};

// How a connector signs in at its provider. Each `.._secret` is the name of a declared secret.
struct AuthSpec {
    StoredPart json;
    std::optional<std::string> kind;  // as it is written; `sign_in_kind` reads it
    std::string secret, header, prefix, param;
    std::string user_secret, password_secret, login_url, token_path;
    StoredPart body, login_headers;
    bool form = false;
    std::string grant, token_url, authorize_url, client_id_secret, client_secret_secret;
    std::optional<std::string> scopes;
    std::string cookies_secret, headers_secret;
};

// The read that proves a sign-in.
struct AuthCheckSpec {
    std::string path;
    StoredPart query;
    std::vector<std::int64_t> ok_status;  // empty for any 2xx
    std::optional<std::string> account_path;
    StoredPart source, access;
};

struct WriteSpec {
    struct Idempotency {
        StoredPart json;
        std::optional<std::string> header;
    };

    std::optional<std::string> create, update, fetch;  // the handlers' code
    Idempotency idempotency;
    StoredPart mapping;                               // {column: path} for what `create` and `update` emit
    std::optional<std::vector<std::string>> columns;  // those that may be written
    std::optional<std::int64_t> rate_per_minute;
    StoredPart source, access;
};

struct StreamSpec {
    struct Incremental {
        std::optional<std::string> cursor_field;
    };
    struct Schedule {
        std::optional<std::int64_t> every_minutes;
    };
    struct Batching {
        StoredPart json;
        std::string strategy;
    };

    std::string connector;
    std::string name;
    std::string target_table;
    std::vector<std::string> key_columns;
    std::vector<std::string> mapping;                       // the mapped columns, in the order of the definition
    std::map<std::string, std::string, std::less<>> types;  // see type_of
    std::optional<std::string> created_at, updated_at, deleted_flag;  // the columns with the provider's own markers
    bool raw = false;                                                 // keeps the provider's record
    bool connection_in_key = true;

    std::string code;
    StoredPart paths;  // {column: path} of `mapping`
    Incremental incremental;
    std::optional<std::int64_t> max_pages;
    Schedule schedule;
    Batching batching;
    std::optional<WriteSpec> write;
    StoredPart transform;
    std::string lane;
    StoredPart description, source, access;

    StoredPart json;  // the whole entry

    std::string type_of(std::string_view column) const {
        const auto type = types.find(column);
        return type == types.end() ? "text" : type->second;
    }
    std::string owner() const { return "connector:" + connector + "/" + name; }
    // The owner of the table once the stream has left it as an archive.
    std::string archive_owner() const { return "detached:" + connector + "/" + name; }
};

// An entry of `streams` by itself.
StreamSpec read_stream(std::string_view connector, Json stored);

struct ConnectorSpec {
    struct RateLimit {
        std::int64_t per_minute = 0;  // 0 for the usual one
    };
    struct Webhook {
        std::optional<std::string> name;
    };

    ConnectorSpec() = default;
    // Members that are missing or of another kind take their defaults. A stored text that is no JSON is null.
    ConnectorSpec(std::string_view connector, Json stored);

    // There is none, or its stored text is no JSON.
    bool is_null() const { return !json; }

    StoredPart json;
    std::optional<std::string> name;  // that its author gave it
    std::optional<std::string> base_url, mcp_url, docs_url;
    std::vector<SecretSpec> secrets;
    std::vector<StreamSpec> streams;
    AuthSpec auth;
    std::optional<AuthCheckSpec> auth_check;
    StoredPart client_headers;
    RateLimit rate_limit;
    std::optional<std::string> title, description, semver;
    StoredPart service;
    std::optional<bool> personal_data;
    StoredPart origin;  // the package that it was installed from
    std::vector<Webhook> webhooks;
};

// The JSON of a definition with these streams in place of its own.
Json with_streams(const ConnectorSpec& spec, const std::vector<StreamSpec>& streams);

// What a person approves together with a stream's write handlers: whatever decides what is sent, and where. Of the
// connector these are the address, the sign-in and the client headers.
Json approved_members(const ConnectorSpec& spec);
Json approved_members(const StreamSpec& stream);

}  // namespace tavro
