#pragma once

#include <fmt/format.h>

#include <string>

// Library templates that most files use and only compiled_once.cpp compiles. The precompiled headers bring this to all
// files: the formatting behind one log call takes the compiler longer than most of our files, and the standard library
// offers its compiled strings to older standards only.
extern template class std::basic_string<char>;
extern template void fmt::detail::vformat_to(fmt::detail::buffer<char>&, fmt::string_view, fmt::format_args,
                                             fmt::detail::locale_ref);
