#pragma once

#include <memory>
#include <vector>

#include "policy/views.h"

namespace tavro {

// A connection that reads as one caller, and nothing else.
struct CallerReader {
    Reader db;
    std::shared_ptr<const InstalledViews> views;
};

// Takes a connection that already has the caller's views, made from the same policies and tables; where there is none,
// installs them on the given one.
CallerReader caller_reader(Store& store, Reader db, const Person& person, const std::vector<BindingPolicy>& policies);

}  // namespace tavro
