#include "render/gl/gl_batch.h"

#include <algorithm>
#include <cstddef>

#include "render/gl/gl_draw_program.h"
#include "render/gl/gl_mask_stencil.h"
#include "render/gl/gl_primitives.h"
#include "render/gl/gl_state.h"

namespace {

constexpr int CAPACITY = 3 * 2730;

struct Batch {
    GlVertex vertices[CAPACITY];
    int count = 0;
    GlBatchKind kind = {};
    GlBatchCounts counts = {};
} batch;

void make_vertex_array() {
    gl.GenVertexArrays(1, &gl_state.batch_vertices);
    gl.GenBuffers(1, &gl_state.batch_buffer);
    gl.BindVertexArray(gl_state.batch_vertices);
    gl.BindBuffer(GL_ARRAY_BUFFER, gl_state.batch_buffer);
    const auto at = [](size_t offset) { return reinterpret_cast<const void*>(offset); };
    constexpr GLsizei stride = sizeof(GlVertex);
    gl.VertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, stride, at(offsetof(GlVertex, x)));
    gl.VertexAttribPointer(1, 3, GL_FLOAT, GL_FALSE, stride, at(offsetof(GlVertex, u)));
    gl.VertexAttribPointer(2, 4, GL_UNSIGNED_BYTE, GL_TRUE, stride, at(offsetof(GlVertex, color)));
    gl.VertexAttribIPointer(3, 3, GL_UNSIGNED_INT, stride, at(offsetof(GlVertex, texture)));
    for (GLuint attribute = 0; attribute < 4; ++attribute) {
        gl.EnableVertexAttribArray(attribute);
    }
}

// Whether the inner sides of the edges of `a` leave `b` out: then the triangles share no pixel.
bool has_dividing_edge(const GlVertex* a, const GlVertex* b) {
    for (int i = 0; i < 3; ++i) {
        const GlVertex &from = a[i], &to = a[(i + 1) % 3], &inside = a[(i + 2) % 3];
        const auto side = [&](const GlVertex& p) {
            return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x);
        };
        const float inner = side(inside);
        if (side(b[0]) * inner <= 0 && side(b[1]) * inner <= 0 && side(b[2]) * inner <= 0) {
            return true;
        }
    }
    return false;
}

bool lies_over_batch(const GlVertex* vertices, int count) {
    constexpr int MOST_COMPARED = 3 * 100;
    if (batch.count > MOST_COMPARED) {
        return true;
    }
    for (int i = 0; i < batch.count; i += 3) {
        for (int j = 0; j < count; j += 3) {
            const GlVertex *a = batch.vertices + i, *b = vertices + j;
            if (!has_dividing_edge(a, b) && !has_dividing_edge(b, a)) {
                return true;
            }
        }
    }
    return false;
}

// Pixels are "marked" where a texel has bit 15, and everywhere in a blended plain shape: there
// blending applies.
enum Marked { UNMARKED = 0, MARKED = 1, ALL = 2 };

void draw(int count, Marked marked, bool subtract, GLenum stencil_operation) {
    gl_use_draw_program(marked);
    // The program says itself how much of the pixel below remains; alpha, the mask bit, is written
    // as it comes.
    gl.BlendEquationSeparate(subtract ? GL_FUNC_REVERSE_SUBTRACT : GL_FUNC_ADD, GL_FUNC_ADD);
    gl.BlendFuncSeparate(GL_ONE, subtract ? GL_ONE : GL_SRC1_ALPHA, GL_ONE, GL_ZERO);
    gl.StencilOp(GL_KEEP, GL_KEEP, stencil_operation);
    gl.DrawArrays(GL_TRIANGLES, 0, count);
    ++batch.counts.draw_calls;
}

}  // namespace

void gl_batch_add(const GlVertex* vertices, int count, GlBatchKind kind, bool order_matters) {
    if (kind != batch.kind || batch.count + count > CAPACITY ||
        (order_matters && lies_over_batch(vertices, count))) {
        gl_batch_flush();
    }
    batch.kind = kind;
    std::copy_n(vertices, count, batch.vertices + batch.count);
    batch.count += count;
}

void gl_batch_flush() {
    const int count = batch.count;
    if (count == 0) {
        return;
    }
    batch.count = 0;
    const GlBatchKind kind = batch.kind;
    if (kind.check) {
        gl_mask_stencil_update();
    }
    gl_draw_into(gl_state.picture);
    gl_clip(gl_in_picture(gl_draw.area));
    gl.Enable(GL_BLEND);
    gl_switch(GL_STENCIL_TEST, kind.check);
    gl.StencilFunc(GL_EQUAL, 0, MASK_STENCIL_BIT);
    gl.StencilMask(MASK_STENCIL_BIT);

    gl_use_texture(0, gl_state.vram.texture);
    if (!gl_state.batch_vertices) {
        make_vertex_array();
    }
    gl.BindVertexArray(gl_state.batch_vertices);
    gl.BindBuffer(GL_ARRAY_BUFFER, gl_state.batch_buffer);
    gl.BufferData(GL_ARRAY_BUFFER, GLsizeiptr(sizeof(GlVertex)) * count, batch.vertices,
                  GL_STREAM_DRAW);

    // What is drawn under the check has no mask bit yet, so inverting sets it.
    const GLenum unmarked = kind.set ? GL_INVERT : GL_KEEP;
    if (kind.textured) {
        draw(count, UNMARKED, false, unmarked);
        draw(count, MARKED, kind.subtract, GL_INVERT);
    } else {
        draw(count, ALL, kind.subtract, unmarked);
    }
    ++batch.counts.flushes;
    batch.counts.vertices += uint64_t(count);
}

void gl_batch_forget() {
    batch.count = 0;
}

GlBatchCounts gl_batch_counts() {
    return batch.counts;
}
