// Marks in the stencil buffer which pixels have their mask bit set. Colours aren't written: it only
// matters which pixels are not discarded.
IMAGE(0) uniform sampler2D u_picture;

void main() {
    if (texelFetch(u_picture, ivec2(gl_FragCoord.xy), 0).a < 0.5) {
        discard;
    }
}
