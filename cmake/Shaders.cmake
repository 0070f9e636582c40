# The programs of the Vulkan renderer, compiled for its driver: draw.vert becomes the array draw_vert
# in shaders/draw.vert.h of the build folder.
find_program(GLSLANG_VALIDATOR glslangValidator REQUIRED)
set(shader_folder ${CMAKE_BINARY_DIR}/shaders)
file(GLOB shaders CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/runtime/render/vulkan/shaders/*)
set(shader_headers)
foreach(shader ${shaders})
    get_filename_component(name ${shader} NAME)
    string(REPLACE . _ variable ${name})
    add_custom_command(OUTPUT ${shader_folder}/${name}.h
        COMMAND ${GLSLANG_VALIDATOR} -V --quiet --target-env vulkan1.1 --vn ${variable}
            -o ${shader_folder}/${name}.h ${shader}
        DEPENDS ${shader} VERBATIM)
    list(APPEND shader_headers ${shader_folder}/${name}.h)
endforeach()
file(MAKE_DIRECTORY ${shader_folder})
