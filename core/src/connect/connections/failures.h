#pragma once

#include <chrono>
#include <string>

#include "base/error.h"

// How a connection can fail, as far as callers must tell that apart. Everything else is a plain Error.
namespace tavro {

// Another try may succeed: no whole answer came, or one that speaks only of this moment.
class TemporaryFailure : public Error {
  public:
    using Error::Error;
};

// Nothing has left this machine: the provider, or whoever gives the token for it, is out of reach.
class OutOfReach : public TemporaryFailure {
  public:
    using TemporaryFailure::TemporaryFailure;
};

// The provider takes nothing at this moment, and says how long.
class AskedToWait : public TemporaryFailure {
  public:
    AskedToWait(const std::string& text, std::chrono::seconds wait) : TemporaryFailure(text), wait(wait) {}
    const std::chrono::seconds wait;
};

// A connection cannot be used until a person acts: it does not exist, it is not signed in, or its secrets are missing
// or were refused.
class CredentialsRefused : public Error {
  public:
    using Error::Error;
};

// The sign-in has ended by our clock. That may be wrong, so nothing is given up for good because of it.
class SignInOver : public CredentialsRefused {
  public:
    using CredentialsRefused::CredentialsRefused;
};

// What can end a refusal: a person who signs in again or enters other secrets, new secrets alone, or a changed
// definition too.
enum class MendedBy { person, new_secrets, definition };

// The provider refused the sign-in. It is not asked again before that is mended (`record_sign_in_renewal`,
// `sign_in_redefined`). (FailedSignIns.*, RefusedSecrets.*)
class SignInRefused : public CredentialsRefused {
  public:
    explicit SignInRefused(const std::string& text, MendedBy mended_by = MendedBy::person)
        : CredentialsRefused(text), mended_by(mended_by) {}
    const MendedBy mended_by;
};

// The site no longer takes the session that a person shared, as its answer with this status shows.
class SessionRefused : public Error {
  public:
    SessionRefused(const std::string& text, int status) : Error(text), status(status) {}
    const int status;
};

}  // namespace tavro
