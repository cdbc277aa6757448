#pragma once

#include <string>

#include "store/people.h"

namespace tavro {

// The person with their stored rights and hidden entries; an unknown one has none. Nothing is recorded.
Person stored_person(Store& store, const std::string& email);

}  // namespace tavro
