// How the finished picture is shown. The settings fill this, the presenters read it. Private to
// render/gl.
#pragma once

enum GlFilmFilter { FILM_NEAREST, FILM_BILINEAR, FILM_SHARP, FILM_BICUBIC };

struct GlPictureOptions {
    int aspect_width = 4, aspect_height = 3;
    bool scanlines = false;
    float scanline_strength = 0.5f;
    float gamma = 1;
    GlFilmFilter film_filter = FILM_NEAREST;
    bool film_chroma_smoothing = false;
};

extern GlPictureOptions gl_picture_options;
