#include "core/share_service.h"

#include "base/error.h"
#include "base/text.h"

namespace tavro::desktop {

namespace {

constexpr std::size_t kShareLength = 43;

// What `vault-unlock` writes on standard error tells why it failed. The first phrase that is found counts.
constexpr std::pair<std::string_view, UnlockFailure> kFailurePhrases[] = {
    {"not finished", UnlockFailure::NotFinished},
    {"not reachable", UnlockFailure::Unreachable},
    {"refused the unlock", UnlockFailure::Unreachable},
};

UnlockFailure failure_told_by(std::string_view errors) {
    const auto text = lower(clean_utf8(errors));
    for (const auto& [phrase, failure] : kFailurePhrases)
        if (text.find(phrase) != std::string::npos) return failure;
    return UnlockFailure::Failed;
}

}  // namespace

Json CoreShareService::call(const char* operation, const std::string& slug, const Json& share) {
    return engine_.local("POST", "/local/vault", Json{{"op", operation}, {"slug", slug}, {"share", share}});
}

bool CoreShareService::exists(const std::string& slug) {
    return member(call("exists", slug, nullptr), "exists") == true;
}

std::variant<std::string, UnlockFailure> CoreShareService::fetch(const std::string& slug,
                                                                 const std::stop_token& cancel) {
    try {
        const auto ended = engine_.run_subcommand({"vault-unlock", slug}, cancel);
        if (!ended) return UnlockFailure::NotFinished;
        if (ended->status != 0) return failure_told_by(ended->errors);
        const std::string share(trim(clean_utf8(ended->output)));
        if (share.size() == kShareLength) return share;
        return UnlockFailure::Unreachable;
    } catch (const Error&) {
        return UnlockFailure::Unreachable;
    }
}

}  // namespace tavro::desktop
