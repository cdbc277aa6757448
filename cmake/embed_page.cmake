# Makes one self-contained HTML document part of the program. embed_page(tavro_serve console_page <folder>)
# gives that target the constant `tavro::embedded::console_page`, as embed_text does. The folder's page.html may hold:
#   /*TAVRO_CSS*/ for packages/ui/tavro.css
#   /*PAGE_CSS*/  for the folder's page.css
#   /*APPSTATE*/  for packages/ui/state.js, as the global object AppState
#   /*SCRIPT*/    for the folder's main.js with all that it imports; "@tavro/ui/" stands for packages/ui
# The build calls this same file as a script in the project's root, with ESBUILD, FOLDER and TO, whenever one changed.
if(CMAKE_SCRIPT_MODE_FILE)
    function(bundle result entry)
        execute_process(COMMAND ${ESBUILD} ${entry} --bundle --format=iife --charset=utf8 --log-level=warning
                                --alias:@tavro/ui=./packages/ui ${ARGN}
                        OUTPUT_VARIABLE script COMMAND_ERROR_IS_FATAL ANY)
        set(${result} "${script}" PARENT_SCOPE)
    endfunction()

    file(READ packages/ui/tavro.css design)
    file(READ "${FOLDER}/page.css" layout)
    bundle(state packages/ui/state.js --global-name=AppState)
    bundle(script "${FOLDER}/main.js")

    file(READ "${FOLDER}/page.html" page)
    string(REPLACE "/*TAVRO_CSS*/" "${design}" page "${page}")
    string(REPLACE "/*PAGE_CSS*/" "${layout}" page "${page}")
    string(REPLACE "/*APPSTATE*/" "${state}" page "${page}")
    string(REPLACE "/*SCRIPT*/" "${script}" page "${page}")
    file(WRITE "${TO}" "${page}")
    return()
endif()

set(EMBED_PAGE_SCRIPT ${CMAKE_CURRENT_LIST_FILE})
find_program(ESBUILD esbuild REQUIRED)

function(embed_page target name folder)
    set(folder ${CMAKE_CURRENT_SOURCE_DIR}/${folder})
    set(page ${CMAKE_CURRENT_BINARY_DIR}/pages/${name}.html)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/* ${PROJECT_SOURCE_DIR}/packages/ui/*)
    add_custom_command(
        OUTPUT ${page}
        COMMAND ${CMAKE_COMMAND} -D ESBUILD=${ESBUILD} -D FOLDER=${folder} -D TO=${page} -P ${EMBED_PAGE_SCRIPT}
        WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
        DEPENDS ${sources} ${EMBED_PAGE_SCRIPT}
        COMMENT "Joining the page ${name}"
        VERBATIM)
    embed_text(${target} ${name} ${page})
endfunction()
