/*
 * Reaches the stored shares in two ways: short requests to the engine's local interface, and a
 * subcommand for fetching, whose exit status and output are translated into a share or an
 * UnlockFailure.
 */
#include "core/share_service.h"

#include "base/error.h"
#include "base/text.h"
#include "base/unlock_outcome.h"

namespace tavro::desktop {

namespace {

// Only the status `unanswered` is looked at more closely: the end of the error text then tells an
// unfinished sign-in from a service out of reach.
UnlockFailure failure_of(const Child::Collected& ended) {
    if (ended.status != UnlockOutcome::unanswered) return UnlockFailure::Failed;
    // Before it may stand an address that the person was to open.
    return trim(ended.errors).ends_with(UnlockOutcome::kNotFinished) ? UnlockFailure::NotFinished
                                                                     : UnlockFailure::Unreachable;
}

}  // namespace

Json CoreShareService::call(const char* operation, const std::string& slug, const Json& share) {
    return engine_.local("POST", "/local/vault", Json{{"op", operation}, {"slug", slug}, {"share", share}});
}

bool CoreShareService::exists(const std::string& slug) {
    // Anything but true in the answer counts as no.
    return member(call("exists", slug, nullptr), "exists") == true;
}

std::variant<std::string, UnlockFailure> CoreShareService::fetch(const std::string& slug,
                                                                 const std::stop_token& cancel) {
    try {
        const auto ended = engine_.run_subcommand({"vault-unlock", slug}, cancel);
        if (!ended) return UnlockFailure::NotFinished;
        if (ended->status != UnlockOutcome::unlocked) return failure_of(*ended);
        const std::string share(trim(clean_utf8(ended->output)));
        if (share.size() == UnlockOutcome::kShareLength) return share;
        // The program reported success, but its trimmed output has not the length of a share, so
        // it is not passed on as one.
        return UnlockFailure::Unreachable;
    } catch (const Error&) {
        return UnlockFailure::Unreachable;
    }
}

}  // namespace tavro::desktop
