#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "store/people.h"
#include "store/store.h"

// What agents and people are told of the stored connectors. No secret's value is among it.
namespace tavro {

// {connectors, note}, without the streams whose table the person does not see. Needs `read`.
Json connector_list(Store& store, const Person& person);

// The whole definition with its code. Needs `read` and every stream whole.
Json connector_get(Store& store, const Person& person, std::string_view name);

}  // namespace tavro
