#version 450
// The picture back into VRAM's words.
layout(set = 0, binding = 0) uniform sampler2D u_picture;
layout(push_constant) uniform Constants {
    int scale;
} constants;
layout(location = 0) out uint frag;

void main() {
    vec4 pixel = texelFetch(u_picture, ivec2(gl_FragCoord.xy) * constants.scale, 0);
    uvec3 color = uvec3(pixel.rgb * 255.0 + 0.5) >> 3;
    frag = color.r | color.g << 5 | color.b << 10 | (pixel.a >= 0.5 ? 0x8000u : 0u);
}
