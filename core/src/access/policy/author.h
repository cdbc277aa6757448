#pragma once

#include <span>
#include <string>
#include <string_view>

#include "policy/caller.h"

// Code that the workspace keeps can hand what it reads to whoever wrote it: a connector's code, by sending it to a
// server. So it never reads more than its author may, whoever runs it.
namespace tavro {

// Who wrote a piece of kept code, and through which agent client.
struct Author {
    std::string email;  // empty when nobody knows
    std::string client = {};
    bool operator==(const Author&) const = default;
};

// The author of what came with the import of a workspace, for which its administrator answers.
inline constexpr std::string_view kImporter = "admin";

// The author as a caller of this moment.
Caller as_caller(Store& store, const Author& author);

// A caller who sees what both the author and the runner see at this moment. Refuses when either may not read, and when
// different policies bind them, because nobody can tell what those show together.
Caller reader_for_code(const Author& author, const Caller& runner);
// The same for code that several people answer for.
Caller reader_for_code(std::span<const Author> authors, const Caller& runner);

}  // namespace tavro
