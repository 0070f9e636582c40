#version 450
// Bits: 1 the mean of what a pixel covers, 2 an overlay with its transparency, 4 the window wants
// linear light.
layout(constant_id = 0) const int KIND = 0;

layout(set = 0, binding = 0) uniform sampler2D u_picture;
layout(push_constant) uniform Constants {
    vec4 uv_rect;
    vec2 size;   // texels
    vec2 scale;  // window pixels for a texel
} constants;
layout(location = 0) in vec2 v_texcoord;
layout(location = 0) out vec4 frag;

// Smoothing mixes in nothing from around the picture.
vec4 fetch(vec2 at) {
    vec2 edge = 0.5 / constants.size;
    return textureLod(u_picture, clamp(at, constants.uv_rect.xy + edge, constants.uv_rect.zw - edge),
                      0.0);
}

// For a picture finer than the window.
vec3 mean() {
    vec2 covered = 1.0 / constants.scale;
    ivec2 samples = clamp(ivec2(ceil(covered / 2.0)), 1, 8);
    vec3 sum = vec3(0.0);
    for (int y = 0; y < samples.y; ++y) {
        for (int x = 0; x < samples.x; ++x) {
            vec2 offset = (vec2(x, y) + 0.5) / vec2(samples) - 0.5;
            sum += fetch(v_texcoord + offset * covered / constants.size).rgb;
        }
    }
    return sum / float(samples.x * samples.y);
}

void main() {
    vec4 pixel = fetch(v_texcoord);
    vec3 color = (KIND & 1) != 0 ? mean() : pixel.rgb;
    if ((KIND & 4) != 0) {
        color = mix(color / 12.92, pow((color + 0.055) / 1.055, vec3(2.4)),
                    greaterThan(color, vec3(0.04045)));
    }
    frag = vec4(color, (KIND & 2) != 0 ? pixel.a : 1.0);
}
