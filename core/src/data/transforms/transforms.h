#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "policy/caller.h"
#include "transforms/transform_trial.h"

// Scripts that agents write to rewrite the values of a column. An agent defines, tests and asks; a person switches on.
// An approval holds for exactly the code that was tested. Access policies name a transform as the mask "x_<name>".
namespace tavro {

// The mask's name in a policy.
std::string transform_mask(std::string_view name);

struct Transform {
    std::string name;
    std::string code;
    std::string hash;   // SHA-256 of the code in hexadecimal
    std::string state;  // "off", "requested" or "on"
    std::optional<std::string> approved_hash;

    bool is_served() const { return state == "on" && approved_hash == hash; }
};
// All transforms, in the order of their names.
std::vector<Transform> load_all_transforms(db::Connection& db);

struct TransformDraft {
    std::string name;
    std::string title;
    std::string purpose;
    std::string code;
};
// New code switches the transform off.
Json extension_transform_define(const Caller& caller, const TransformDraft& draft);

// Tests the given code, or else the stored code of that name, which needs `govern`. Changes nothing.
Json extension_transform_test(const Caller& caller, const std::string& name, const std::optional<std::string>& code,
                              const TrialRequest& request, const std::stop_token& stop = {},
                              MemoryShares* memory = nullptr);

// Tests the stored code and, when it passes, asks a person to switch it on.
Json extension_transform_request_enable(const Caller& caller, const std::string& name, const TrialRequest& request,
                                        const std::stop_token& stop = {}, MemoryShares* memory = nullptr);

// The transforms, and the server's own masks.
Json extension_transform_list(const Caller& caller);

// Refused while a policy names the transform.
Json extension_transform_drop(const Caller& caller, const std::string& name);

// {"transforms": [..]}: with code and test report, for the person who decides.
Json transforms_console_list(const Caller& caller);

// The decision of a person who manages the workspace and sees everything. When they name the hash of the code that
// they read, no other code is enabled. Gives transforms_console_list.
Json transform_set(const Caller& caller, const std::string& name, bool enabled,
                   const std::optional<std::string>& read_hash = {});

}  // namespace tavro
