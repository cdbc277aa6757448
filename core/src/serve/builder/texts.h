#pragma once

#include <map>
#include <string>
#include <string_view>

// The long texts that the builder gives to agents. They stand in texts.txt, where "${name}" is the place of a value.
namespace tavro {

using TextValues = std::map<std::string_view, std::string>;

// The text of that heading. A place without a value takes the text whose heading has its name. Values go in as they
// are, also where they look like a place.
std::string builder_text(std::string_view heading, const TextValues& values = {});

// The same for a text that is not in the file.
std::string filled_text(std::string_view text, const TextValues& values);

}  // namespace tavro
