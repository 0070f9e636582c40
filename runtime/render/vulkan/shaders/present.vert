#version 450
// A picture in a part of the window.
layout(push_constant) uniform Constants {
    vec4 uv_rect;  // left, top, right, bottom
    vec2 size;
    vec2 scale;
} constants;
layout(location = 0) out vec2 v_texcoord;

void main() {
    vec2 corner = vec2(gl_VertexIndex << 1 & 2, gl_VertexIndex & 2);
    v_texcoord = mix(constants.uv_rect.xy, constants.uv_rect.zw, corner);
    gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0);
}
