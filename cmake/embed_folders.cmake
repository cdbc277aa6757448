# Makes every file below some folders of the checkout part of the program, whatever bytes it holds:
# embed_folders(tavro_desktop_app page_files apps/desktop/ui) gives the code of that target
# `#include "embedded/page_files.h"` with the list `tavro::embedded::page_files` of paths in the checkout and contents.
# The build calls this same file as a script, with NAME, ROOT, FILES and TO, whenever one of the files changed.
if(CMAKE_SCRIPT_MODE_FILE)
    set(rows "")
    foreach(file ${FILES})
        file(READ "${ROOT}/${file}" digits HEX)
        string(REGEX REPLACE "(..)" "\\\\x\\1" escaped "${digits}")
        string(APPEND rows "    {\"${file}\", \"${escaped}\"sv},\n")
    endforeach()
    file(WRITE "${TO}" "#pragma once\n\n#include <initializer_list>\n#include <string_view>\n#include <utility>\n\n"
                       "namespace tavro::embedded {\n\nusing namespace std::string_view_literals;\n\n"
                       "inline const std::initializer_list<std::pair<std::string_view, std::string_view>> ${NAME} = {\n"
                       "${rows}};\n\n}  // namespace tavro::embedded\n")
    return()
endif()

set(EMBED_FOLDERS_SCRIPT ${CMAKE_CURRENT_LIST_FILE})

function(embed_folders target name)
    list(TRANSFORM ARGN REPLACE ".+" "${CMAKE_SOURCE_DIR}/\\0/*" OUTPUT_VARIABLE patterns)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${patterns})
    list(TRANSFORM files PREPEND ${CMAKE_SOURCE_DIR}/ OUTPUT_VARIABLE paths)
    set(to ${CMAKE_CURRENT_BINARY_DIR}/embedded/${name}.h)
    add_custom_command(
        OUTPUT ${to}
        COMMAND ${CMAKE_COMMAND} -D NAME=${name} -D ROOT=${CMAKE_SOURCE_DIR} "-DFILES=${files}" -D TO=${to} -P
                ${EMBED_FOLDERS_SCRIPT}
        DEPENDS ${paths} ${EMBED_FOLDERS_SCRIPT}
        COMMENT "Embedding ${name}"
        VERBATIM)
    target_sources(${target} PRIVATE ${to})
    target_include_directories(${target} PRIVATE ${CMAKE_CURRENT_BINARY_DIR})
endfunction()
