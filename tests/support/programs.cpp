#include "support/programs.h"

namespace tavro::test {

std::string built_file(std::string_view name) { return TAVRO_BUILD "/" + std::string(name); }

std::string source_file(std::string_view path) { return TAVRO_SOURCES "/" + std::string(path); }

}  // namespace tavro::test
