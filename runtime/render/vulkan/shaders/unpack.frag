#version 450
// VRAM's words into the picture.
layout(set = 0, binding = 0) uniform usampler2D u_words;
layout(push_constant) uniform Constants {
    int scale;
} constants;
layout(location = 0) out vec4 frag;

void main() {
    uint pixel = texelFetch(u_words, ivec2(gl_FragCoord.xy) / constants.scale, 0).r;
    frag = vec4(vec3(pixel & 31u, pixel >> 5 & 31u, pixel >> 10 & 31u) * (8.0 / 255.0),
                float(pixel >> 15));
}
