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

// The provider refused the sign-in. It is not asked again before a person has renewed the sign-in (`sign_in_renewed`).
// (FailedSignIns.*, RefusedSecrets.*)
class SignInRefused : public CredentialsRefused {
  public:
    using CredentialsRefused::CredentialsRefused;
};

// The provider refused the client's id or secret, whoever signs in with it.
class ClientRefused : public SignInRefused {
  public:
    using SignInRefused::SignInRefused;
};

// The provider accepted the sign-in, but its answer has no token where the definition looks for one. A changed
// definition may find it (`sign_in_redefined`).
class TokenNotFound : public SignInRefused {
  public:
    using SignInRefused::SignInRefused;
};

// The site no longer takes the session that a person shared, as its answer with this status shows.
class SessionRefused : public Error {
  public:
    SessionRefused(const std::string& text, int status) : Error(text), status(status) {}
    const int status;
};

}  // namespace tavro
