#include "render/gl/gl_shaders.h"

#include <cstdio>
#include <initializer_list>
#include <string>

#include "shaders/texts.h"

namespace {

GLuint compile(GLenum kind, std::initializer_list<const char*> parts) {
    const GLuint shader = gl.CreateShader(kind);
    gl.ShaderSource(shader, GLsizei(parts.size()), parts.begin(), nullptr);
    gl.CompileShader(shader);
    GLint compiled = 0;
    gl.GetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
    if (!compiled) {
        char log[1024] = "";
        gl.GetShaderInfoLog(shader, sizeof log, nullptr, log);
        std::printf("tessarune: GL shader compile failed: %s\n", log);
        gl.DeleteShader(shader);
        return 0;
    }
    return shader;
}

}  // namespace

GLuint gl_link_program(const char* vertex_source, const char* fragment_source,
                       const char* options) {
    static constexpr const char* VERSION = "#version 330 core\n";
    const GLuint vertex = compile(GL_VERTEX_SHADER, {VERSION, options, vertex_source});
    const GLuint fragment = compile(GL_FRAGMENT_SHADER, {VERSION, options, fragment_source});
    GLuint program = 0;
    if (vertex && fragment) {
        program = gl.CreateProgram();
        gl.AttachShader(program, vertex);
        gl.AttachShader(program, fragment);
        gl.LinkProgram(program);
        GLint linked = 0;
        gl.GetProgramiv(program, GL_LINK_STATUS, &linked);
        if (!linked) {
            char log[1024] = "";
            gl.GetProgramInfoLog(program, sizeof log, nullptr, log);
            std::printf("tessarune: GL program link failed: %s\n", log);
            gl.DeleteProgram(program);
            program = 0;
        }
    }
    gl.DeleteShader(vertex);
    gl.DeleteShader(fragment);
    return program;
}

// What Vulkan's programs are made of, too: render/shaders.
static GLuint link_shared(const char* vertex_source, const char* fragment_source,
                          const std::string& options = "") {
    return gl_link_program(vertex_source, fragment_source, (language_glsl_text + options).c_str());
}

GLuint gl_make_draw_program(GlTextureFilter filter, bool level_of_detail, GlImages images) {
    const std::string options = "#define FILTER " + std::to_string(filter) + "\n#define LOD " +
                                std::to_string(level_of_detail) + "\n#define IMAGES " +
                                std::to_string(images) + "\n";
    return link_shared(draw_vert_text, draw_frag_text, options);
}

const char* const GL_WHOLE_VERTEX = whole_vert_text;

GLuint gl_make_upload_program() {
    return link_shared(GL_WHOLE_VERTEX, unpack_frag_text);
}
GLuint gl_make_copy_program() {
    return link_shared(GL_WHOLE_VERTEX, copy_frag_text);
}
GLuint gl_make_pack_program() {
    return link_shared(GL_WHOLE_VERTEX, pack_frag_text);
}
GLuint gl_make_mask_stencil_program() {
    return link_shared(GL_WHOLE_VERTEX, mask_frag_text);
}
GLuint gl_make_present_program(GlSampling sampling, bool smooth_chroma) {
    const std::string options = "#define SAMPLING " + std::to_string(sampling) +
                                "\n#define CHROMA " + std::to_string(smooth_chroma) + "\n";
    return link_shared(present_vert_text, present_frag_text, options);
}
