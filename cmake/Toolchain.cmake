# Flags for our own code and for generated code, and the tools that make builds fast.

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()
set(CMAKE_C_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")

# Paths below the source folder are hashed relative to it, so that every checkout shares one cache. What a
# file includes is known from its compile (CCACHE_DEPEND): a new file is not preprocessed a second time for it.
# Times of files count: what is edited during its compile must not be kept.
find_program(CCACHE ccache)
if(CCACHE)
    set(launcher env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
        CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
    # It needs neither copies of the objects in an archive nor an index of their symbols, which would
    # take most of the time between a change and the running game.
    set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qcST <TARGET> <LINK_FLAGS> <OBJECTS>")
    set(CMAKE_CXX_ARCHIVE_APPEND "<CMAKE_AR> qST <TARGET> <LINK_FLAGS> <OBJECTS>")
    set(CMAKE_CXX_ARCHIVE_FINISH "")
endif()

# A program takes the place of the one from before when it is complete: a full disk or a kill in the middle
# leaves that one.
string(REPLACE "<TARGET>" "<TARGET>.unfinished" link "${CMAKE_CXX_LINK_EXECUTABLE}")
set(CMAKE_CXX_LINK_EXECUTABLE ${link} "${CMAKE_COMMAND} -E rename <TARGET>.unfinished <TARGET>")

# The console's integers wrap, and RAM is read through pointers of several widths.
add_compile_options(-fwrapv -fno-strict-aliasing)

if(AZUZIRA_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined
        -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
endif()

# Our own code is free of warnings; generated code and foreign headers are not judged. Those that hang on what
# the optimiser inlines come from within strings and vectors, and are false as a rule.
add_library(own_warnings INTERFACE)
target_compile_options(own_warnings INTERFACE -Wall -Wextra -Werror -Wno-missing-field-initializers
    -Wno-format-truncation -Wno-stringop-truncation -Wno-stringop-overflow -Wno-stringop-overread
    -Wno-array-bounds -Wno-restrict)

# A program trained on the game: built once to record what it does ("generate"), played for a while,
# and built again for that ("use"). The recompiler's rebuild command does all of it.
set(AZUZIRA_PROFILE "" CACHE STRING "Profile-guided build: empty, generate or use")
set(profile_folder ${CMAKE_BINARY_DIR}/profile)
if(AZUZIRA_PROFILE STREQUAL "generate")
    add_compile_options(-fprofile-generate=${profile_folder} -fprofile-update=single)
    add_link_options(-fprofile-generate=${profile_folder})
elseif(AZUZIRA_PROFILE STREQUAL "use")
    # Threads that draw together miss some of their counts: without the correction that is an error.
    add_compile_options(-fprofile-use=${profile_folder} -fprofile-partial-training -fprofile-correction
        -Wno-missing-profile -Wno-coverage-mismatch)
endif()
if(AZUZIRA_PROFILE)  # other code is inlined and gives other warnings, and this build is a player's
    target_compile_options(own_warnings INTERFACE -Wno-error)
endif()
