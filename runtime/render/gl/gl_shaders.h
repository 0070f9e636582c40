// The programs that run on the graphics card. Private to render/gl.
#pragma once

#include "render/gl/gl_functions.h"

// How texels become colours: the back end's texture filters.
enum GlTextureFilter { FILTER_NEAREST, FILTER_BILINEAR, FILTER_STABLE, FILTER_EDGES };

// Images that are shown in a texture's place: pictures, or entries of the palette in VRAM.
enum GlImages { NO_IMAGES, IMAGES_OF_COLORS, IMAGES_OF_ENTRIES, IMAGE_KINDS };

// A program of its own for each filter, for sampling by level of detail and for images, so that no
// pixel pays for what is off. Images are smooth already. 0 after a message when the driver refuses
// it.
GLuint gl_make_draw_program(GlTextureFilter filter, bool level_of_detail, GlImages images);

GLuint gl_make_upload_program();        // VRAM's pixels into the picture
GLuint gl_make_copy_program();          // a part of the picture to another place
GLuint gl_make_pack_program();          // the picture back into VRAM's pixels
GLuint gl_make_mask_stencil_program();  // marks where the mask bit is set

// How a picture is scaled into the window.
enum GlSampling { SAMPLE_PLAIN, SAMPLE_SHARP, SAMPLE_BICUBIC, SAMPLE_MEAN, SAMPLE_KINDS };

// Again one for each way. `smooth_chroma` is for films.
GLuint gl_make_present_program(GlSampling sampling, bool smooth_chroma);

// Any other program, from sources without their first line. `options` are #define lines.
GLuint gl_link_program(const char* vertex_source, const char* fragment_source,
                       const char* options = "");
extern const char* const GL_WHOLE_VERTEX;  // one triangle that covers the viewport

// A program's uniform; drivers ignore the -1 of one that it lacks.
inline GLint gl_uniform(GLuint program, const char* name) {
    return gl.GetUniformLocation(program, name);
}
