#version 450
// A part of the picture to another place.
layout(set = 0, binding = 0) uniform sampler2D u_source;
layout(push_constant) uniform Constants {
    ivec2 offset;  // from the target to the source
    int mask;      // sets the mask bit everywhere
} constants;
layout(location = 0) out vec4 frag;

void main() {
    vec4 pixel = texelFetch(u_source, ivec2(gl_FragCoord.xy) + constants.offset, 0);
    frag = vec4(pixel.rgb, constants.mask != 0 ? 1.0 : pixel.a);
}
