#include "render/gl/gl_wide.h"

#include <array>
#include <cstdio>

#include "gpu/gpu_ports.h"
#include "textures/texture_packs.h"

namespace {

struct WideSurface {
    GlSurface color;
    GLuint depth_stencil = 0;
    GLuint stencil_framebuffer = 0;  // without the colours, which are read meanwhile
    GlSurface image;                 // a part of it as a texture, made when first needed
};

std::array<WideSurface, GL_WIDE_SURFACES> surfaces;

WideSurface& at(int surface) {
    return surfaces[size_t(surface - 1)];
}

void drop(WideSurface& surface) {
    gl_delete_surface(surface.color);
    gl_delete_surface(surface.image);
    gl.DeleteFramebuffers(1, &surface.stencil_framebuffer);
    gl.DeleteRenderbuffers(1, &surface.depth_stencil);
    surface = {};
}

}  // namespace

bool gl_make_wide_surface(int surface, int width) {
    const int w = width * gl_state.scale, h = VRAM_HEIGHT * gl_state.scale;
    if (std::max(w, h) > gl_state.largest_texture) {
        static bool told = false;
        if (!told) {
            told = true;
            std::printf(
                "tessarune: GL native-wide surface %dx%d at %dx exceeds the GPU limit %d; "
                "presenting 4:3\n",
                w, h, gl_state.scale, gl_state.largest_texture);
        }
        return false;
    }
    WideSurface made;
    gl.GenRenderbuffers(1, &made.depth_stencil);
    gl.BindRenderbuffer(GL_RENDERBUFFER, made.depth_stencil);
    gl.RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, w, h);
    made.color.texture = gl_make_texture(GL_RGBA8, w, h, GL_RGBA, GL_UNSIGNED_BYTE);
    made.color.framebuffer = gl_make_framebuffer(made.color.texture, made.depth_stencil);
    made.color.width = w;
    made.color.height = h;
    made.stencil_framebuffer = gl_make_framebuffer(0, made.depth_stencil);
    at(surface) = made;
    if (!made.color.framebuffer || !made.stencil_framebuffer) {
        gl_drop_wide_surface(surface);
        return false;
    }
    gl_clear_wide_surface(surface, {0, 0, width - 1, VRAM_HEIGHT - 1}, 0);
    return true;
}

void gl_drop_wide_surface(int surface) {
    drop(at(surface));
}

bool gl_rescale_wide_surfaces(int old_scale) {
    bool made = true;
    for (int surface = 1; surface <= int(surfaces.size()); ++surface) {
        WideSurface old = at(surface);
        if (!old.color.texture) {
            continue;
        }
        at(surface) = {};
        if (gl_make_wide_surface(surface, old.color.width / old_scale)) {
            const GlSurface& fresh = at(surface).color;
            gl_draw_into(fresh);
            gl.BindFramebuffer(GL_READ_FRAMEBUFFER, old.color.framebuffer);
            gl.BlitFramebuffer(0, 0, old.color.width, old.color.height, 0, 0, fresh.width,
                               fresh.height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        } else {
            made = false;
        }
        drop(old);
    }
    return made;
}

const GlSurface& gl_wide_surface(int surface) {
    return at(surface).color;
}
GLuint gl_wide_depth_stencil(int surface) {
    return at(surface).depth_stencil;
}

void gl_clear_wide_surface(int surface, const PixelRect& area, uint16_t color) {
    const auto level = [color](int shift) { return float((color >> shift & 31) << 3) / 255; };
    gl_draw_into(at(surface).color);
    gl_clip(gl_in_picture(area));
    gl.ClearColor(level(0), level(5), level(10), float(color >> 15));
    gl.StencilMask(GL_SCENE_STENCIL_BIT);
    gl.ClearStencil(0);
    gl.Clear(GL_COLOR_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
}

void gl_copy_to_wide_surface(int surface, const PixelRect& from, int column) {
    const PixelRect source = gl_in_picture(from);
    const int left = column * gl_state.scale;
    gl_draw_into(at(surface).color);
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, gl_state.picture.framebuffer);
    gl.BlitFramebuffer(source.x0, source.y0, source.x1 + 1, source.y1 + 1, left, source.y0,
                       left + source.width(), source.y1 + 1, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

HwReplacement gl_wide_surface_image(int surface, const PixelRect& area) {
    static constexpr const char* FRAGMENT = R"(
uniform sampler2D u_source;
uniform ivec2 u_offset;
out vec4 frag;
void main() {
    vec4 pixel = texelFetch(u_source, ivec2(gl_FragCoord.xy) + u_offset, 0);
    frag = vec4(pixel.rgb, pixel.a < 0.5 && pixel.rgb == vec3(0.0) ? 0.0 : 0.5);
}
)";
    GlPrograms& programs = gl_state.programs;
    if (!programs.surface_image) {
        programs.surface_image = gl_link_program(GL_WHOLE_VERTEX, FRAGMENT);
    }
    WideSurface& wide = at(surface);
    const PixelRect from = gl_in_picture(area);
    if (!programs.surface_image || !gl_grow_surface(wide.image, from.width(), from.height())) {
        return {};
    }
    gl_draw_into(wide.image);
    gl_clip({0, 0, from.width() - 1, from.height() - 1});
    gl_use_texture(0, wide.color.texture);
    gl.UseProgram(programs.surface_image);
    gl.Uniform2i(gl_uniform(programs.surface_image, "u_offset"), from.x0, from.y0);
    gl_draw_whole(programs.surface_image);
    const float scale = float(gl_state.scale);
    return {wide.image.texture,
            HD_IMAGE_COMPOSED,
            0,
            0,
            float(wide.image.width) / scale,
            float(wide.image.height) / scale};
}

bool gl_read_wide_surface(int surface, const PixelRect& area, uint32_t* out, int stride) {
    const PixelRect from = gl_in_picture(area);
    gl.BindFramebuffer(GL_FRAMEBUFFER, at(surface).color.framebuffer);
    gl.PixelStorei(GL_PACK_ROW_LENGTH, stride / 4);
    gl.ReadPixels(from.x0, from.y0, from.width(), from.height(), GL_BGRA, GL_UNSIGNED_BYTE, out);
    gl.PixelStorei(GL_PACK_ROW_LENGTH, 0);
    for (int y = 0; y < from.height(); ++y) {
        for (int x = 0; x < from.width(); ++x) {
            out[y * (stride / 4) + x] |= 0xFF000000;
        }
    }
    return true;
}

void gl_refresh_wide_mask(int surface) {
    const WideSurface& wide = at(surface);
    gl_refresh_mask(wide.color, wide.stencil_framebuffer,
                    {0, 0, wide.color.width - 1, wide.color.height - 1});
}
