#include "render/gl/gl_draw_program.h"

#include "render/gl/gl_batch.h"
#include "render/gl/gl_state.h"

namespace {

struct DrawProgram {
    GlDrawOptions options;
    GLint marked = -1;  // where the uniform is
} draw;

}  // namespace

const GlDrawOptions& gl_draw_options() {
    return draw.options;
}

void gl_set_draw_options(const GlDrawOptions& options) {
    if (options == draw.options) {
        return;
    }
    gl_batch_flush();
    draw.options = options;
    if (gl_state.context) {
        const GLuint old = gl_state.programs.draw;
        gl_make_draw_program() ? gl.DeleteProgram(old) : void(gl_state.programs.draw = old);
    }
}

bool gl_make_draw_program() {
    const GlDrawOptions& options = draw.options;
    const GLuint program = gl_make_draw_program(options.filter, options.level_of_detail);
    if (!program) {
        return false;
    }
    gl_state.programs.draw = program;
    gl.UseProgram(program);
    gl.Uniform1f(gl_uniform(program, "u_shift"), 0.5f / float(gl_state.scale) - 1.0f / 64);
    gl.Uniform1f(gl_uniform(program, "u_scale"), float(gl_state.scale));
    gl.Uniform1i(gl_uniform(program, "u_dither"), options.dithering);
    gl.Uniform1i(gl_uniform(program, "u_accurate"), options.accurate_blending);
    gl.Uniform1i(gl_uniform(program, "u_anisotropy"), options.anisotropy);
    draw.marked = gl_uniform(program, "u_marked");
    return true;
}

void gl_use_draw_program(int marked) {
    gl.UseProgram(gl_state.programs.draw);
    gl.Uniform1i(draw.marked, marked);
}
