# Flags for our own code and for generated code, and the tools that make builds fast.

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()
set(CMAKE_C_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")

# Paths below the source folder are hashed relative to it, so that every checkout shares one cache.
find_program(CCACHE ccache)
if(CCACHE)
    set(launcher ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_SLOPPINESS=time_macros,include_file_mtime,include_file_ctime ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

# The console's integers wrap, and RAM is read through pointers of several widths.
add_compile_options(-fwrapv -fno-strict-aliasing)

if(AZUZIRA_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined
        -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
endif()

# Our own code is free of warnings; generated code and foreign headers are not judged.
add_library(own_warnings INTERFACE)
target_compile_options(own_warnings INTERFACE -Wall -Wextra -Werror -Wno-format-truncation
    -Wno-stringop-truncation -Wno-missing-field-initializers)
