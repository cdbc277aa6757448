#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/sealed_file.h"
#include "policy/caller.h"
#include "store/store.h"

// The files that people and agents bring into a workspace. They are kept in its database, and belong to whoever sent
// them. Of others, whoever does not see everything reads only what an import has read whole, and no file from whose
// tables something is kept from them. An agent client that a policy binds reads of its person's own files only those
// that it has sent as a text.
namespace tavro {

// The name that a file gets, which has no signs such as the "@" of an address.
std::string stored_file_name(std::string_view name);

// Stores a small text that an agent passes in the call.
Json file_put(const Caller& caller, std::string_view name, std::string_view text);

// The newest files.
Json file_list(Store& store);

// A link, valid for 30 minutes and one file, through which a person sends a file without it passing through the agent.
// The base is the address of the server as people reach it, without a slash at its end.
Json file_upload_request(const Caller& caller, std::string_view name, std::string_view base_url);

// The person who asked for the link. Refuses one that is unknown, expired or used, or whose person may write no more.
std::string upload_link_owner(Store& store, std::string_view token);

// Stores the file and uses the link up. A refused file leaves the link as it was.
Json upload_receive(Store& store, std::string_view token, std::string_view name, const SealedFile& content);

struct StoredFile {
    std::string id;
    std::string name;
    std::string bytes;
    std::string digest;  // SHA-256, in hexadecimal
    // What an answer about the file adds: {later_file} when a later one has the same name.
    Json remarks = Json::object();
};

// The file of that id, else the newest one of that name. A caller from whom something is kept gets their own before
// those of others. What such a person has sent comes last for everybody else, who would otherwise load it in place of
// their own file. Refuses a file that the caller may not read.
StoredFile load_stored_file(db::Connection& db, const Sight& sight, std::string_view file);

}  // namespace tavro
