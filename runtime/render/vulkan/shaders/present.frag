#version 450
// Bits: 1 the mean of what a pixel covers, 2 an overlay with its transparency, 4 the window wants
// linear light.
layout(constant_id = 0) const int KIND = 0;

layout(set = 0, binding = 0) uniform sampler2D u_picture;
layout(set = 1, binding = 0) uniform sampler2D u_screen;  // by red + 32 * green, and by blue
layout(push_constant) uniform Constants {
    vec4 uv_rect;
    vec2 size;   // texels
    vec2 scale;  // window pixels for a texel
    float scanlines;          // in the whole picture
    float scanline_strength;  // 0: none
    int on_screen;  // shows the console's colours as the player's television does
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

// The colours of finer pictures lie between those of the table.
vec3 on_screen(vec3 color) {
    vec3 place = min(color * (255.0 / 8.0), 31.0);
    float green = floor(place.g);
    vec2 at = vec2(green * 32.0 + place.r + 0.5, place.b + 0.5) / vec2(1024.0, 32.0);
    vec2 next = vec2(green < 31.0 ? at.x + 32.0 / 1024.0 : at.x, at.y);
    return mix(textureLod(u_screen, at, 0.0).rgb, textureLod(u_screen, next, 0.0).rgb,
               place.g - green);
}

// None where a line of the console's has no more than one of the window's pixels.
float scanline() {
    float rows = (constants.uv_rect.w - constants.uv_rect.y) * constants.size.y;
    float gate = clamp(rows * constants.scale.y / constants.scanlines - 1.0, 0.0, 1.0);
    float line = (v_texcoord.y - constants.uv_rect.y) /
                 (constants.uv_rect.w - constants.uv_rect.y) * constants.scanlines;
    return 1.0 - constants.scanline_strength * gate * (1.0 - sin(3.14159265 * fract(line)));
}

void main() {
    vec4 pixel = fetch(v_texcoord);
    vec3 color = (KIND & 1) != 0 ? mean() : pixel.rgb;
    if (constants.on_screen != 0) {
        color = on_screen(color);
    }
    if (constants.scanline_strength > 0.0) {
        color *= scanline();
    }
    if ((KIND & 4) != 0) {
        color = mix(color / 12.92, pow((color + 0.055) / 1.055, vec3(2.4)),
                    greaterThan(color, vec3(0.04045)));
    }
    frag = vec4(color, (KIND & 2) != 0 ? pixel.a : 1.0);
}
