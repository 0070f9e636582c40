#include "render/gl/gl_quad.h"

#include "render/hw_present.h"

namespace {

uint64_t smooth_chroma_quads = 0;

GlSampling film_sampling(GlFilmFilter filter) {
    return filter == FILM_SHARP     ? SAMPLE_SHARP
           : filter == FILM_BICUBIC ? SAMPLE_BICUBIC
                                    : SAMPLE_PLAIN;
}

// The plain one where the driver refuses another.
GLuint present_program(GlSampling sampling, bool smooth_chroma) {
    GLuint& program = gl_state.programs.present[sampling][smooth_chroma];
    if (!program) {
        program = gl_make_present_program(sampling, smooth_chroma);
        program = program ? program : gl_state.programs.present[SAMPLE_PLAIN][0];
    }
    return program;
}

// As wide as red and green, as high as blue.
void use_screen_colors(const uint32_t* colors) {
    if (colors != gl_state.screen_colors) {
        gl.DeleteTextures(1, &gl_state.screen);
        gl_state.screen = gl_make_texture(GL_RGBA8, 1024, 32, GL_BGRA, GL_UNSIGNED_BYTE, colors);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        gl_state.screen_colors = colors;
    }
    gl_use_texture(1, gl_state.screen);
}

}  // namespace

void gl_draw_quad(const GlQuad& quad) {
    const PixelRect& target = quad.target;
    const float width = float(target.x1 + 1 - target.x0), height = float(target.y1 + 1 - target.y0);
    const float all_columns = float(quad.picture.width), all_rows = float(quad.picture.height);
    const float columns = quad.width > 0 ? quad.width : all_columns;
    const float rows = quad.height > 0 ? quad.height : all_rows;
    if (width <= 0 || height <= 0 || columns <= 0 || rows <= 0) {
        return;
    }
    const float scale_x = width / columns, scale_y = height / rows;
    const bool shrinks = hw_shrinks(scale_x, scale_y);
    const GlSampling sampling = shrinks       ? SAMPLE_MEAN
                                : quad.smooth ? film_sampling(quad.film_filter)
                                              : SAMPLE_PLAIN;

    const uint32_t* colors = quad.of_console ? gl_picture_options.screen_colors : nullptr;
    if (colors) {
        use_screen_colors(colors);
    }
    gl.Viewport(target.x0, target.y0, int(width), int(height));
    gl_use_texture(0, quad.picture.texture);
    const GLint filter = quad.smooth || shrinks ? GL_LINEAR : GL_NEAREST;
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    gl.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);

    smooth_chroma_quads += quad.smooth_chroma;
    const GLuint program = present_program(sampling, quad.smooth_chroma);
    const auto uniform = [program](const char* name) { return gl_uniform(program, name); };
    gl.UseProgram(program);
    gl.Uniform4f(uniform("u_uv_rect"), quad.x / all_columns, quad.y / all_rows,
                 (quad.x + columns) / all_columns, (quad.y + rows) / all_rows);
    gl.Uniform2f(uniform("u_tex_size"), all_columns, all_rows);
    gl.Uniform2f(uniform("u_sharp_scale"), scale_x, scale_y);
    gl.Uniform1i(uniform("u_overlay"), quad.overlay);
    gl.Uniform1i(uniform("u_screen"), 1);
    gl.Uniform1i(uniform("u_on_screen"), colors != nullptr);
    gl.Uniform1f(uniform("u_gamma"), quad.overlay ? 1 : gl_picture_options.gamma);
    gl.Uniform1f(uniform("u_scanline_strength"), gl_picture_options.scanlines && quad.scanlines > 0
                                                     ? gl_picture_options.scanline_strength
                                                     : 0);
    gl.Uniform1f(uniform("u_scanline_lines"), quad.scanlines);
    gl.Uniform1f(uniform("u_scanline_scale"), quad.scanlines > 0 ? height / quad.scanlines : 0);
    gl_draw_whole(program);
}

uint64_t gl_smooth_chroma_quads() {
    return smooth_chroma_quads;
}
