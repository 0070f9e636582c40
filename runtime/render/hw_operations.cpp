#include "render/hw_operations.h"

#include "gpu/gpu_ports.h"
#include "gpu/presenter.h"
#include "gpu/scanout.h"
#include "gpu/soft_renderer.h"
#include "render/hw_batch.h"
#include "render/hw_draw.h"
#include "render/hw_vram.h"

namespace {

// Films: while the display shows 24-bit pictures, the presenter takes them from RAM. The software
// renderer then draws everything too, and nothing has to be read back from the card. Called before
// every operation on VRAM: notices when a film begins or has ended.
void follow_display() {
    const bool film = gpu_display_is_depth24() != 0;
    if (film == hw.film || !hw.device) {
        return;
    }
    if (film) {
        hw_fetch_vram();
    } else {
        gpu_depth24_upload_span_reset();
        presenter().forget();
    }
    hw.film = film;
}

// A slot that draws with both renderers. The arguments are the same.
template <auto software, auto card>
struct Mirrored;

template <typename... Args, void (*software)(Args...), void (*card)(Args...)>
struct Mirrored<software, card> {
    static void draw(Args... args) {
        follow_display();
        if (!hw.device) {
            software(args...);
            return;
        }
        if (hw.ram_is_right()) {
            hw_vram_flush_uploads();  // they are in RAM, where they are about to be drawn over
            software(args...);
        }
        card(args...);
    }
};

// A slot that reads VRAM: from RAM, once that is up to date.
template <auto software>
struct ReadBack;

template <typename Result, typename... Args, Result (*software)(Args...)>
struct ReadBack<software> {
    static Result read(Args... args) {
        follow_display();
        hw_fetch_vram();
        return software(args...);
    }
};

// ---- State ----------------------------------------------------------------------------------

void init(uint16_t* vram) {
    hw_batch_flush();  // under the state that it was drawn with
    sw_renderer_init(vram);
    hw.vram = vram;
    hw_set_draw_area(WHOLE_VRAM);
    hw_drawing = {};
}

void set_mask_bits(int set, int check) {
    hw_drawing.mask = {set != 0, check != 0};
    sw_set_mask_bits(set, check);
}

void set_texture_window(uint32_t window) {
    hw_drawing.texture_window = window & 0xFFFFF;
    sw_set_texture_window(window);
}

void set_dither(int enabled) {
    hw_drawing.dither = enabled != 0;
}

void set_draw_area(int left, int top, int right, int bottom) {
    hw_set_draw_area({left, top, right, bottom});
    sw_set_draw_area(left, top, right, bottom);
}

// ---- What the CPU writes --------------------------------------------------------------------

void vram_write(int x, int y, uint16_t pixel) {
    follow_display();
    sw_vram_write(x, y, pixel);
    hw_vram_queue_upload(x, y, 1, 1);
}

void vram_transfer_in(int x, int y, int w, int h, const uint16_t* pixels) {
    follow_display();
    sw_vram_transfer_in(x, y, w, h, pixels);
    hw_vram_queue_upload(x, y, w, h);
}

}  // namespace

// The places of what no hardware renderer does yet stay empty.
GpuBackendOps hw_operations(const char* name) {
    return {
        .name = name,
        .init = init,
        .set_mask_bits = set_mask_bits,
        .set_texture_window = set_texture_window,
        .set_dither = set_dither,
        .fill_rect = Mirrored<sw_fill_rect, hw_fill_rect>::draw,
        .copy_rect = Mirrored<sw_copy_rect, hw_copy_rect>::draw,
        .draw = Mirrored<sw_draw, hw_draw>::draw,
        .render_display = ReadBack<sw_render_display>::read,
        .render_display_hires = ReadBack<sw_render_display_hires>::read,
        .vram_write = vram_write,
        .vram_read = ReadBack<sw_vram_read>::read,
        .vram_transfer_in = vram_transfer_in,
        .vram_transfer_out = ReadBack<sw_vram_transfer_out>::read,
        .set_draw_area = set_draw_area,
        .get_draw_area = sw_get_draw_area,
        .set_draw_offset = sw_set_draw_offset,
    };
}

void hw_fetch_vram() {
    if (hw.unread.any()) {
        // An unfinished upload stands in RAM, and nowhere else yet.
        int rects[2][4];
        for (int i = gpu_received_upload(rects); i > 0; --i) {
            const auto [x, y, w, h] = rects[i - 1];
            hw_vram_queue_upload(x, y, w, h);
        }
        hw_vram_read_back();
    }
}

void hw_restage_vram() {
    if (hw.device) {
        hw.film = gpu_display_is_depth24() != 0;
        hw_vram_restage();
    }
}

void hw_set_dual(bool on) {
    hw_fetch_vram();
    hw.dual = on;
}
