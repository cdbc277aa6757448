#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/json.h"
#include "catalog/visible.h"
#include "policy/caller.h"
#include "store/store.h"

// The files that people and agents bring into a workspace. They are kept in its database.
namespace tavro {

// Stores a small text that an agent passes in the call.
Json file_put(const Caller& caller, std::string_view name, std::string_view text);

// The newest files.
Json file_list(Store& store);

// A link, valid for 30 minutes and one file, through which a person sends a file without it passing through the agent.
// The base is the address of the server as people reach it, without a slash at its end.
Json file_upload_request(const Caller& caller, std::string_view name, std::string_view base_url);

bool upload_link_valid(Store& store, std::string_view token);

// The person who asked for the link. Refuses one that is unknown, expired or used.
std::string upload_link_owner(Store& store, std::string_view token);

// Stores the file and uses the link up. A refused file leaves the link as it was.
Json upload_receive(Store& store, std::string_view token, std::string_view name, std::string_view bytes);

struct StoredFile {
    std::string name;
    std::string bytes;
    std::string digest;  // SHA-256, in hexadecimal
};

// The file of that id, else the newest one of that name.
StoredFile load_stored_file(db::Connection& db, std::string_view file);

// The same for a caller who will be shown its text. Refuses a file whose content was imported into a table of which
// anything is hidden from them.
StoredFile load_visible_file(db::Connection& db, const Person& person, std::string_view file);

// Whatever shows the text of a file calls this first.
void refuse_under_policy(const Sight& sight);

}  // namespace tavro
