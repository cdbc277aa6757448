# Reading the standard library takes longer than compiling most of our files, so it is compiled once for many targets.
# That halves a build without a cache. None of these headers declares anything of ours, and a file still includes what it
# uses.

# The target compiles them for itself and for those that name it below.
function(precompile_headers target)
    target_precompile_headers(${target} PRIVATE <algorithm> <chrono> <filesystem> <functional> <map> <memory> <optional>
                                                <span> <string> <variant> <vector> <fmt/format.h>
                                                <base/compiled_once.h> ${ARGN})
    target_compile_options(${target} PRIVATE -fpch-preprocess)  # for ccache
endfunction()

# Both targets must have the same compiler options.
function(use_precompiled_headers target owner)
    target_precompile_headers(${target} REUSE_FROM ${owner})
    target_compile_options(${target} PRIVATE -fpch-preprocess)
endfunction()
