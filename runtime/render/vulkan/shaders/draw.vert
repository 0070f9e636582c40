#version 450
// The guest's triangles. The vertices are those of HwVertex (render/hw_device.h).
layout(location = 0) in vec2 a_position;  // VRAM pixels
layout(location = 1) in vec3 a_texcoord;  // texels, and the weight of perspective or 0
layout(location = 2) in vec4 a_color;
layout(location = 3) in uvec3 a_texture;

layout(push_constant) uniform Constants {
    vec2 shift;         // hw_pixel_shift()
    float offset;       // of VRAM's columns in the target
    float width_scale;  // 2 / the target's width
    float scale;
    int marked;
    int dither;
    int accurate;
} constants;

layout(location = 0) out vec2 v_texcoord;
layout(location = 1) noperspective out vec3 v_color;
layout(location = 2) flat out uvec3 v_texture;
layout(location = 3) out vec4 v_shade;  // colour times w, and w, for shapes in perspective

void main() {
    v_texcoord = a_texcoord.xy;
    v_color = a_color.rgb;
    v_texture = a_texture;
    float w = a_texcoord.z > 0.0 ? 1.0 / a_texcoord.z : 1.0;
    v_shade = a_texcoord.z > 0.0 ? vec4(a_color.rgb * w, w) : vec4(0.0);
    vec2 shift = (a_texture.x >> 31 & 1u) != 0u ? vec2(0.0) : constants.shift;
    vec2 place = vec2((a_position.x + constants.offset + shift.x) * constants.width_scale,
                      (a_position.y + shift.y) / 256.0);
    gl_Position = vec4((place - 1.0) * w, 0.0, w);
}
