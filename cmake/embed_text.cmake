# Makes a text file part of the program: embed_text(tavro_serve guide src/serve/guide/guide.txt) gives the code of that
# target `#include "embedded/guide.h"` with the constant `tavro::embedded::guide`.
# The build calls this same file as a script, with NAME, FROM and TO, whenever the text changed.
if(CMAKE_SCRIPT_MODE_FILE)
    file(READ "${FROM}" text)
    file(WRITE "${TO}" "#pragma once\n\n#include <string_view>\n\nnamespace tavro::embedded {\n\n"
                       "inline constexpr std::string_view ${NAME} = R\"~~~(${text})~~~\";\n\n"
                       "}  // namespace tavro::embedded\n")
    return()
endif()

set(EMBED_TEXT_SCRIPT ${CMAKE_CURRENT_LIST_FILE})

function(embed_text target name file)
    set(from ${CMAKE_CURRENT_SOURCE_DIR}/${file})
    if(IS_ABSOLUTE ${file})
        set(from ${file})
    endif()
    set(to ${CMAKE_CURRENT_BINARY_DIR}/embedded/${name}.h)
    add_custom_command(
        OUTPUT ${to}
        COMMAND ${CMAKE_COMMAND} -D NAME=${name} -D FROM=${from} -D TO=${to} -P ${EMBED_TEXT_SCRIPT}
        DEPENDS ${from} ${EMBED_TEXT_SCRIPT}
        COMMENT "Embedding ${file}"
        VERBATIM)
    target_sources(${target} PRIVATE ${to})
    target_include_directories(${target} PRIVATE ${CMAKE_CURRENT_BINARY_DIR})
endfunction()
