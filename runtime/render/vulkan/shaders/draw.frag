#version 450
// The colour of a pixel, and how much of the one below remains.
layout(constant_id = 0) const bool FILTER = false;  // smooth textures

layout(set = 0, binding = 0) uniform usampler2D u_words;

layout(push_constant) uniform Constants {
    vec2 shift;
    float offset;
    float width_scale;
    float scale;
    int marked;  // 0 draws only what is not marked, 1 only what is, 2 both
    int dither;  // 0 off, 1 by VRAM pixels, 2 by pixels of the picture
    int accurate;
} constants;

layout(location = 0) in vec2 v_texcoord;
layout(location = 1) noperspective in vec3 v_color;
layout(location = 2) flat in uvec3 v_texture;
layout(location = 3) in vec4 v_shade;

layout(location = 0, index = 0) out vec4 frag;
layout(location = 0, index = 1) out vec4 blend_factor;  // of the pixel below

const float STEP = 8.0 / 255.0;  // one level of a 5-bit channel
// Of a VRAM pixel. A prime number: with it no texture of a usual size meets a texel's edge there.
const float INSIDE = 1.0 / 67.0;

bool flagged(int bit) {
    return (v_texture.x >> bit & 1u) != 0u;
}

uint word(int x, int y) {
    return texelFetch(u_words, ivec2(x & 1023, y & 511), 0).r;
}

// The texel's pixel; 0 is transparent.
uint texel(ivec2 at) {
    uint window = v_texture.y;
    uvec4 limits = v_texture.zzzz >> uvec4(0u, 8u, 16u, 24u) & 255u;
    if (window != 0u) {
        ivec4 parts = ivec4(uvec4(window) >> uvec4(0u, 5u, 10u, 15u) & 31u) * 8;
        at = (at & ~parts.xy & 255) | (parts.zw & parts.xy);
    } else {
        // The whole range means that the picture may repeat.
        ivec2 low = ivec2(limits.xy), high = ivec2(limits.zw);
        at = ivec2(high.x - low.x == 255 ? at.x & 255 : clamp(at.x, low.x, high.x),
                   high.y - low.y == 255 ? at.y & 255 : clamp(at.y, low.y, high.y));
    }
    int depth = int(v_texture.x >> 5 & 3u);
    int x = int(v_texture.x & 15u) * 64, y = int(v_texture.x >> 4 & 1u) * 256 + at.y;
    // One read for all depths: drivers that draw on the CPU take every branch.
    int bits = 4 << depth;
    uint part = word(x + (at.x * bits >> 4), y) >> (at.x * bits & 15) & ((1u << bits) - 1u);
    if (depth == 2) {
        return part;
    }
    return word(int(v_texture.x >> 7 & 63u) * 16 + int(part), int(v_texture.x >> 13 & 511u));
}

vec3 color_of(uint pixel) {
    return vec3(pixel & 31u, pixel >> 5 & 31u, pixel >> 10 & 31u) * STEP;
}

// Transparent texels lend no colour to their neighbours.
vec3 smooth_color(vec2 at, vec3 fallback) {
    vec2 corner = floor(at - 0.5), part = at - 0.5 - corner;
    vec4 sum = vec4(0.0);
    for (int i = 0; i < 4; ++i) {
        ivec2 offset = ivec2(i & 1, i >> 1);
        uint pixel = texel(ivec2(corner) + offset);
        vec2 near = mix(1.0 - part, part, vec2(offset));
        sum += pixel == 0u ? vec4(0.0) : near.x * near.y * vec4(color_of(pixel), 1.0);
    }
    return sum.a > 0.0 ? sum.rgb / sum.a : fallback;
}

// Products of a texel and a shade are often whole numbers. A bit more than nothing keeps rounding
// from deciding between two levels, differently in each of the game's two pictures.
const float ABOVE_ROUNDING = 1.0 / 64.0;

vec3 dithered(vec3 color) {
    const float offsets[16] = float[16](-4.0, 0.0, -3.0, 1.0, 2.0, -2.0, 3.0, -1.0,
                                        -3.0, 1.0, -4.0, 0.0, 3.0, -1.0, 2.0, -2.0);
    ivec2 at = ivec2(constants.dither == 2 ? gl_FragCoord.xy : gl_FragCoord.xy / constants.scale);
    float offset = offsets[(at.y & 3) * 4 + (at.x & 3)] + ABOVE_ROUNDING;
    vec3 level = clamp(floor((color * 255.0 + offset) / 8.0), 0.0, 31.0);
    return constants.accurate != 0 ? level * STEP : level / 31.0;
}

void main() {
    // As on OpenGL: what is cut off at the screen's edge keeps its colours this way.
    vec3 color = v_shade.a > 0.0 ? v_shade.rgb / v_shade.a : v_color;
    bool textured = flagged(22), mask = flagged(25);
    int blend = int(v_texture.x >> 27 & 7u);  // 0 none, else the mode + 1
    bool marked = blend != 0;
    // Outside of any branch: neighbouring pixels take part.
    vec2 across_picture = dFdx(v_texcoord), down_picture = dFdy(v_texcoord);
    // A little inside of the VRAM pixel, so that rounding does not show the texel before.
    vec2 at = v_texcoord;
    if (!flagged(31)) {
        at += (across_picture + down_picture) * (constants.scale * INSIDE) - across_picture / 256.0;
    }
    if (textured) {
        uint pixel = texel(ivec2(floor(at)));
        if (pixel == 0u) {
            discard;
        }
        vec3 texture_color = color_of(pixel);
        if (FILTER) {
            vec2 center =
                at + (across_picture + down_picture) * (0.5 - constants.scale * INSIDE);
            texture_color = smooth_color(center, texture_color);
        }
        // 128 leaves a texel as it is.
        color = flagged(23) ? texture_color : min(texture_color * color * (255.0 / 128.0), 1.0);
        bool bit = (pixel & 0x8000u) != 0u;
        marked = bit;
        mask = mask || bit;
        blend = bit ? blend : 0;
    }
    if (constants.marked != 2 && marked != (constants.marked == 1)) {
        discard;
    }
    if (constants.dither != 0 && flagged(24)) {
        color = dithered(color);
    }
    float below = 0.0;
    if (blend == 1) {  // half and half
        color *= 0.5;
        below = constants.accurate != 0 ? 128.0 / 255.0 : 0.5;
    } else if (blend != 0) {  // added, whole or a quarter of it; subtracting takes the colour alone
        color *= blend == 4 ? 0.25 : 1.0;
        below = 1.0;
    }
    frag = vec4(color, mask ? 1.0 : 0.0);
    blend_factor = vec4(below);
}
