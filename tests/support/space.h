#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "store/people.h"
#include "store/store.h"

namespace tavro::test {

inline constexpr const char* kMasterKey = "00112233445566778899aabbccddeeff00112233445566778899aabbccddeeff";

// A folder that goes with the test.
class TempFolder {
  public:
    TempFolder() {
        std::string pattern = (std::filesystem::temp_directory_path() / "tavro-test-XXXXXX").string();
        path_ = ::mkdtemp(pattern.data());
    }
    ~TempFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    const std::filesystem::path& path() const { return path_; }

  private:
    std::filesystem::path path_;
};

// A real encrypted workspace in a folder of its own.
struct Space {
    explicit Space(StoreHooks hooks = {}) : store(folder.path(), "default", kMasterKey, std::move(hooks)) {}

    TempFolder folder;
    Store store;
    operator Store&() { return store; }
};

// A person with these rights, who need not be stored.
inline Person person(std::set<std::string> rights, std::vector<std::string> hidden = {}) {
    return {.email = "ana@example.com", .hidden = std::move(hidden), .client = "unknown", .rights = std::move(rights)};
}
inline Person full_person() { return person({kRights.begin(), kRights.end()}); }

// The text of the error that the call ends with; empty when it succeeds.
template <typename Call>
std::string error_of(Call&& call) {
    try {
        call();
    } catch (const Error& error) {
        return error.what();
    }
    return {};
}

}  // namespace tavro::test
