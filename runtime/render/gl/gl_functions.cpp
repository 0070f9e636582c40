#include "render/gl/gl_functions.h"

#include <SDL3/SDL.h>

GlFunctions gl;

const char* gl_load_functions() {
    const char* missing = nullptr;
#define GL_LOAD(name)                                                                 \
    gl.name = reinterpret_cast<decltype(gl.name)>(SDL_GL_GetProcAddress("gl" #name)); \
    missing = gl.name ? missing : "gl" #name;
    GL_FUNCTIONS(GL_LOAD)
#undef GL_LOAD
    return missing;
}
