# Guest code as host code: the C files that the recompiler writes, compiled without our warnings.

# add_guest_units(TARGET DIRECTORY...): an object library of all C files in the directories.
function(add_guest_units target)
    set(sources)
    foreach(directory ${ARGN})
        file(GLOB found CONFIGURE_DEPENDS ${directory}/*.c)
        list(APPEND sources ${found})
    endforeach()
    add_library(${target} OBJECT ${sources})
    target_include_directories(${target} PRIVATE ${CMAKE_SOURCE_DIR}/runtime)
    # -O2 takes twice as long for the same speed.
    target_compile_options(${target} PRIVATE -w -O1)
endfunction()

# add_game_executable(TARGET GAME DIR BIOS DIR OUTPUT_NAME NAME): the program with one game's code.
# Without generated code there is no such target yet; ./play makes the code first.
function(add_game_executable target)
    cmake_parse_arguments(ARG "" "GAME;BIOS;OUTPUT_NAME" "" ${ARGN})
    file(GLOB game_units CONFIGURE_DEPENDS ${ARG_GAME}/*.c)
    file(GLOB bios_units CONFIGURE_DEPENDS ${ARG_BIOS}/*.c)
    if(NOT game_units OR NOT bios_units OR NOT EXISTS ${CMAKE_SOURCE_DIR}/runtime/app/main.cpp)
        message(STATUS "${target}: no generated code in ${ARG_GAME} yet; ./play makes it")
        return()
    endif()
    add_guest_units(${target}_units ${ARG_GAME} ${ARG_BIOS})
    add_executable(${target} ${CMAKE_SOURCE_DIR}/runtime/app/main.cpp)
    set_target_properties(${target} PROPERTIES OUTPUT_NAME ${ARG_OUTPUT_NAME} ENABLE_EXPORTS ON)
    target_link_libraries(${target} PRIVATE $<LINK_LIBRARY:WHOLE_ARCHIVE,runtime> ${target}_units
        own_warnings)
endfunction()
