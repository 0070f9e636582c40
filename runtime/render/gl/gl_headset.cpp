#include "render/gl/gl_headset.h"

#include <array>
#include <cmath>
#include <string_view>

#include "render/gl/gl_backend.h"
#include "render/gl/gl_eyes.h"
#include "render/hw_operations.h"

namespace {

constexpr float NEAREST_M = 0.02f;

// ---- Where things are in the room, in metres ----

struct Vector {
    float x, y, z;

    explicit Vector(const float (&from)[3]) : Vector(from[0], from[1], from[2]) {}
    Vector(float x, float y, float z) : x(x), y(y), z(z) {}
    Vector operator+(const Vector& v) const { return {x + v.x, y + v.y, z + v.z}; }
    Vector operator-(const Vector& v) const { return {x - v.x, y - v.y, z - v.z}; }
    Vector operator*(float f) const { return {x * f, y * f, z * f}; }
    Vector cross(const Vector& v) const {
        return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
    }
};

// `way` -1 turns back.
Vector turned(const Vector& v, const float (&xyzw)[4], float way = 1) {
    const Vector axis = Vector(xyzw[0], xyzw[1], xyzw[2]) * way;
    return v + axis.cross(axis.cross(v) + v * xyzw[3]) * 2;
}

// From a surface's middle to its right edge, and to its upper one.
struct Sides {
    Vector right, up;
};

// False: nobody could see it.
bool find_sides(const OpenXrSurface& surface, const OpenXrStats& headset, Sides& sides) {
    if (surface.mode == 0) {
        sides = {turned({1, 0, 0}, surface.orientation_xyzw),
                 turned({0, 1, 0}, surface.orientation_xyzw)};
    } else {
        const Vector eyes =
            (Vector(headset.views[0].position_m) + Vector(headset.views[1].position_m)) * 0.5f;
        const Vector way = eyes - Vector(surface.position_m);
        const float along = std::hypot(way.x, way.z), distance = std::hypot(along, way.y);
        if (distance < NEAREST_M) {
            return false;
        }
        sides.right = along > 0 ? Vector(way.z / along, 0, -way.x / along) : Vector(1, 0, 0);
        sides.up = (way * (1 / distance)).cross(sides.right);
    }
    sides.right = sides.right * (surface.width_m / 2);
    sides.up = sides.up * (surface.height_m / 2);
    return true;
}

// ---- Surfaces ----

constexpr int CORNERS = 6;  // of two triangles

constexpr const char* SURFACE_VERTEX = R"(
uniform vec4 u_corners[6];
out vec2 v_uv;
void main() {
    vec4 corner = u_corners[gl_VertexID];
    gl_Position = vec4(corner.x, -corner.y, corner.zw);
    v_uv = vec2(ivec2(0x1A, 0x34) >> gl_VertexID & 1);
}
)";

constexpr const char* SURFACE_FRAGMENT = R"(
uniform sampler2D u_image;
in vec2 v_uv;
out vec4 frag;
void main() {
    frag = texture(u_image, v_uv);
}
)";

// Places the corners in the eye's picture. Returns how many lie before the eye, up to the first
// that doesn't.
int place(const OpenXrSurface& surface, const OpenXrStats& headset, int eye,
          std::array<float, 4 * CORNERS>& corners) {
    const OpenXrEyeView& view = headset.views[eye];
    const float(&fov)[4] = headset.fov_lrud[eye];
    const float left = std::tan(fov[0]), right = std::tan(fov[1]), top = std::tan(fov[2]),
                bottom = std::tan(fov[3]);
    Sides sides = {{0, 0, 0}, {0, 0, 0}};
    if (!(left < right) || !(bottom < top) || !find_sides(surface, headset, sides)) {
        return 0;
    }
    constexpr float ACROSS[CORNERS] = {-1, 1, -1, 1, 1, -1}, UP[CORNERS] = {1, 1, -1, 1, -1, -1};
    for (int i = 0; i < CORNERS; ++i) {
        const Vector corner =
            Vector(surface.position_m) + sides.right * ACROSS[i] + sides.up * UP[i];
        const Vector seen = turned(corner - Vector(view.position_m), view.orientation_xyzw, -1);
        if (seen.z >= -NEAREST_M) {
            return i;
        }
        const float depth = -seen.z;
        corners[size_t(4 * i)] = (2 * seen.x - (left + right) * depth) / (right - left);
        corners[size_t(4 * i + 1)] = (2 * seen.y - (top + bottom) * depth) / (top - bottom);
        corners[size_t(4 * i + 2)] = 0;
        corners[size_t(4 * i + 3)] = depth;
    }
    return CORNERS;
}

void draw_surface(const GlSurface& picture, const OpenXrSurface& surface,
                  const OpenXrStats& headset, int eye) {
    std::array<float, 4 * CORNERS> corners = {};
    const int count = place(surface, headset, eye, corners) / 3 * 3;
    const GLuint program = count ? gl_link_program(SURFACE_VERTEX, SURFACE_FRAGMENT) : 0;
    if (!program) {
        return;
    }
    const GLuint image =
        gl_make_texture(GL_COLORS, int(surface.width), int(surface.height), surface.pixels);
    gl_draw_into(picture);
    gl.Enable(GL_BLEND);
    gl.BlendEquationSeparate(GL_FUNC_ADD, GL_FUNC_ADD);
    gl.BlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    gl_use_texture(0, image);
    gl_set_filter(GL_LINEAR);
    gl.UseProgram(program);
    gl.Uniform1i(gl_uniform(program, "u_image"), 0);
    gl.Uniform4fv(gl_uniform(program, "u_corners"), CORNERS, corners.data());
    gl.BindVertexArray(gl_state.no_vertices);
    gl.DrawArrays(GL_TRIANGLES, 0, count);
    gl.Disable(GL_BLEND);
    gl.DeleteTextures(1, &image);
    gl.DeleteProgram(program);
}

// ---- The headset's image ----

// Its first row is the lowest.
constexpr const char* COLOR_FRAGMENT = R"(
uniform sampler2D u_picture;
uniform vec2 u_size;
uniform float u_gamma;
uniform bool u_linear;
out vec4 frag;
void main() {
    vec2 at = gl_FragCoord.xy / u_size;
    vec3 color = pow(texture(u_picture, vec2(at.x, 1.0 - at.y)).rgb, vec3(1.0 / u_gamma));
    if (u_linear) {
        color = mix(pow((color + 0.055) / 1.055, vec3(2.4)), color / 12.92,
                    lessThanEqual(color, vec3(0.04045)));
    }
    frag = vec4(color, 1.0);
}
)";

bool draw_colors(const GlSurface& picture, const GlSurface& image, bool linear) {
    const GLuint program = gl_link_program(GL_WHOLE_VERTEX, COLOR_FRAGMENT);
    if (!program) {
        return false;
    }
    gl_draw_into(image);
    gl_use_texture(0, picture.texture);
    gl_set_filter(GL_LINEAR);
    gl.UseProgram(program);
    gl.Uniform1i(gl_uniform(program, "u_picture"), 0);
    gl.Uniform2f(gl_uniform(program, "u_size"), float(image.width), float(image.height));
    gl.Uniform1f(gl_uniform(program, "u_gamma"), gl_picture_options.gamma);
    gl.Uniform1i(gl_uniform(program, "u_linear"), linear);
    gl_draw_whole(program);
    gl.DeleteProgram(program);
    return true;
}

}  // namespace

bool gl_headset_copy_eye(const OpenXrStats& headset, const OpenXrSurface* const (&surfaces)[2],
                         int eye, GLuint target, int width, int height) {
    hw_take_back("headset");
    const GlSurface* picture = gl_eyes_published(eye);
    if (!picture) {
        return false;
    }
    for (const OpenXrSurface* surface : surfaces) {
        if (surface) {
            draw_surface(*picture, *surface, headset, eye);
        }
    }
    const GlSurface image = {target, gl_make_framebuffer(target), width, height};
    if (!image.framebuffer) {
        return false;
    }
    const bool has_gamma = headset.swapchain_format == GL_SRGB8_ALPHA8;
    bool copied = true;
    if (has_gamma && gl_picture_options.gamma == 1) {
        gl_draw_into(image);
        gl.BindFramebuffer(GL_READ_FRAMEBUFFER, picture->framebuffer);
        gl.BlitFramebuffer(0, 0, picture->width, picture->height, 0, height, width, 0,
                           GL_COLOR_BUFFER_BIT, GL_LINEAR);
    } else {
        copied = draw_colors(*picture, image, !has_gamma);
    }
    gl.Flush();
    gl.DeleteFramebuffers(1, &image.framebuffer);
    return copied;
}

int gl_headset_mirrored_eye(const char* wish) {
    const std::string_view eye = wish ? wish : "";
    if (eye.starts_with('0') || eye == "sbs" || eye == "both" || eye == "2") {
        return -1;
    }
    return eye == "right" || eye == "r" || eye == "3";
}
