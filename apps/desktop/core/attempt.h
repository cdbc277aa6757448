#pragma once

#include "base/error.h"

namespace tavro::desktop {

// False when the step fails with an Error. For a step whose reason is of no use, because the caller has a sentence of
// its own or goes on without it.
template <typename Step>
bool succeeds(Step&& step) {
    try {
        step();
        return true;
    } catch (const Error&) {
        return false;
    }
}

}  // namespace tavro::desktop
