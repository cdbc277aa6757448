#pragma once

#include <memory>
#include <vector>

#include "policy/caller.h"
#include "policy/views.h"

namespace tavro {

// A connection that reads only what one caller's policies show.
struct CallerReader {
    Reader db;
    std::shared_ptr<const InstalledViews> views;
};

// Takes a pooled reader that already has the caller's views, made from the same policies and tables. When the pool has
// none, the views are installed on another.
CallerReader caller_reader(const Caller& caller);

}  // namespace tavro
