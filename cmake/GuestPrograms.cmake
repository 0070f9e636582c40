# Programs for the console itself: C and assembly compiled for its CPU and linked as a PS-X EXE.

find_program(GUEST_COMPILER mipsel-linux-gnu-gcc REQUIRED)
find_program(GUEST_OBJCOPY mipsel-linux-gnu-objcopy REQUIRED)

set(GUEST_KIT ${CMAKE_SOURCE_DIR}/tests/guest/kit)
set(GUEST_PORTS ${CMAKE_SOURCE_DIR}/tools/guest/library)
set(GUEST_FLAGS -march=r3000 -mabi=32 -mfp32 -msoft-float -mno-abicalls -fno-pic -no-pie -static -G0 -ffreestanding
    -nostdlib -mno-check-zero-division -fno-stack-protector -fwrapv -fno-strict-aliasing -O2 -Wall)

# add_guest_program(NAME SOURCE... [DEPENDS FILE...]): builds guest/NAME.exe in the build folder, on
# the start-up kit in tests/guest/kit. The target is guest_NAME; run the program with guest_runner.
function(add_guest_program name)
    cmake_parse_arguments(ARG "" "" "DEPENDS" ${ARGN})
    set(sources)
    foreach(source ${ARG_UNPARSED_ARGUMENTS})
        cmake_path(ABSOLUTE_PATH source BASE_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
        list(APPEND sources ${source})
    endforeach()
    file(GLOB kit CONFIGURE_DEPENDS ${GUEST_KIT}/* ${GUEST_PORTS}/*.h)
    set(program ${CMAKE_BINARY_DIR}/guest/${name}.exe)
    add_custom_command(OUTPUT ${program}
        COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_BINARY_DIR}/guest
        COMMAND ${GUEST_COMPILER} ${GUEST_FLAGS} -I${GUEST_KIT} -I${GUEST_PORTS} ${sources}
            ${GUEST_KIT}/start.S ${GUEST_KIT}/console.c ${GUEST_KIT}/print.c
            -T ${GUEST_KIT}/program.ld -Wl,--build-id=none -o ${program}.elf
        COMMAND ${GUEST_OBJCOPY} -O binary ${program}.elf ${program}
        DEPENDS ${sources} ${kit} ${ARG_DEPENDS}
        WORKING_DIRECTORY ${CMAKE_BINARY_DIR}
        COMMENT "Building guest program ${name}"
        VERBATIM)
    add_custom_target(guest_${name} ALL DEPENDS ${program})
endfunction()

# add_guest_overlay(NAME ADDRESS SOURCE FLAG...): builds guest/NAME.bin, code that a guest program
# loads to the address. It begins with the first function of its source.
function(add_guest_overlay name address source)
    set(overlay ${CMAKE_BINARY_DIR}/guest/${name}.bin)
    set(source ${CMAKE_CURRENT_SOURCE_DIR}/${source})
    add_custom_command(OUTPUT ${overlay}
        COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_BINARY_DIR}/guest
        COMMAND ${GUEST_COMPILER} ${GUEST_FLAGS} -fno-toplevel-reorder ${ARGN} ${source}
            -Wl,-Ttext=${address},--build-id=none,-e,${address} -o ${overlay}.elf
        COMMAND ${GUEST_OBJCOPY} -O binary -j .text ${overlay}.elf ${overlay}
        DEPENDS ${source}
        COMMENT "Building guest overlay ${name}"
        VERBATIM)
endfunction()
