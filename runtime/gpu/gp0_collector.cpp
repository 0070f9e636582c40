// The GP0 port: every word that the guest or DMA sends to the GPU comes through gpu_write_gp0. It
// gathers the words of one command and has it carried out. What has no fixed length is dealt with
// here: pixels of an upload go straight into VRAM, polylines are drawn segment by segment.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/code/ram_dispatch.h"
#include "debug/hooks.h"
#include "gpu/draw_command.h"
#include "gpu/gp0_commands.h"
#include "gpu/gpu_history.h"
#include "gpu/renderer_table.h"
#include "gpu/vram_dirty.h"
#include "support/bytes.h"

namespace {

// `polyline_has_prev`. A flat polyline counts its vertices, up to two. In a shaded one every vertex
// but the first comes after its colour:
enum {
    POLYLINE_EMPTY = 0,
    POLYLINE_STARTED,       // one vertex; a colour is next
    POLYLINE_COLORED,       // a vertex is next
    POLYLINE_HAS_SEGMENTS,  // a colour is next, or the end
};

bool ends_polyline(uint32_t word) {
    return (word & 0xF000F000) == 0x50005000;
}

void begin_polyline(uint32_t word) {
    gpu.polyline_semi_trans = (word & GP0_SEMI_TRANSPARENT) != 0;
    gpu.polyline_color = gpu.polyline_prev_c = draw_color15(word);
    gpu.polyline_has_prev = POLYLINE_EMPTY;
    gpu.gp0_state = word & GP0_SHADED ? GP0_SHADED_POLYLINE : GP0_POLYLINE;
    gpu_history_note_command(gpu.gp0_next_source_addr, &word, 1);
}

// Moves the pen to a vertex, drawing on the way. Segments that are too long are left out.
void polyline_to(uint32_t word, bool shaded) {
    const int x = gp0_vertex_x(word) + gpu.draw_offset_x;
    const int y = gp0_vertex_y(word) + gpu.draw_offset_y;
    const int from_x = gpu.polyline_prev_x, from_y = gpu.polyline_prev_y;
    if (gpu.polyline_has_prev != POLYLINE_EMPTY && std::abs(x - from_x) <= GP0_MAX_WIDTH &&
        std::abs(y - from_y) <= GP0_MAX_HEIGHT) {
        gp0_draw_segment(from_x, from_y, shaded ? gpu.polyline_prev_c : gpu.polyline_color, x, y,
                         gpu.polyline_color);
    }
    gpu.polyline_prev_x = x;
    gpu.polyline_prev_y = y;
    gpu.polyline_prev_c = gpu.polyline_color;
}

void continue_polyline(uint32_t word) {
    if (gpu.polyline_has_prev == 2 && ends_polyline(word)) {
        gpu.gp0_state = GP0_COMMAND;
        return;
    }
    polyline_to(word, false);
    gpu.polyline_has_prev = std::min(gpu.polyline_has_prev + 1, 2);
}

void continue_shaded_polyline(uint32_t word) {
    switch (gpu.polyline_has_prev) {
        case POLYLINE_EMPTY:  // its colour came with the command
            polyline_to(word, true);
            gpu.polyline_has_prev = POLYLINE_STARTED;
            return;
        case POLYLINE_COLORED:
            polyline_to(word, true);
            gpu.polyline_has_prev = POLYLINE_HAS_SEGMENTS;
            return;
        default:
            if (gpu.polyline_has_prev == POLYLINE_HAS_SEGMENTS && ends_polyline(word)) {
                gpu.gp0_state = GP0_COMMAND;
                return;
            }
            gpu.polyline_color = draw_color15(word);
            gpu.polyline_has_prev = POLYLINE_COLORED;
    }
}

// Two pixels; the second one is dropped when the first one was the last of the rectangle.
void upload_word(uint32_t word) {
    uint16_t* vram = gpu_get_vram();
    const uint16_t set = gpu.set_mask_bit ? 0x8000 : 0;
    GpuStream& upload = gpu.vram_write;
    if (!gpu.check_mask_bit && upload.column + 2 < upload.w && upload.pixel_x() + 1 < VRAM_WIDTH) {
        // Nearly every word: both pixels stand in the middle of a row.
        const int y = upload.pixel_y();
        store_le(vram + y * VRAM_WIDTH + upload.pixel_x(), word | set * 0x10001u);
        if (g_psx_vram_dirty_tracking) {
            gpu_vram_dirty_mark_row_impl(y);
        }
        upload.column += 2;
        --gpu.vram_write_remaining;
        return;
    }
    for (int half = 0; half < 2; ++half, word >>= 16) {
        const int x = upload.pixel_x(), y = upload.pixel_y();
        if (!gpu.check_mask_bit || !(gr_vram_read(x, y) & 0x8000)) {
            vram[y * VRAM_WIDTH + x] = uint16_t(word) | set;
            if (g_psx_vram_dirty_tracking) {
                gpu_vram_dirty_mark_row_impl(y);
            }
        }
        if (!upload.advance()) {
            gp0_finish_upload();
            return;
        }
    }
    if (--gpu.vram_write_remaining == 0) {
        gp0_finish_upload();
    }
}

// Words of an upload that stand in the middle of one row, all at once. Returns how many there were.
uint32_t upload_words(const uint8_t* words, uint32_t count) {
    GpuStream& upload = gpu.vram_write;
    const int x = upload.pixel_x(), y = upload.pixel_y();
    const int pixels = std::min(upload.w - 1 - upload.column, VRAM_WIDTH - x);
    if (gpu.check_mask_bit || gpu.set_mask_bit || pixels < 2) {
        return 0;
    }
    count = std::min(count, uint32_t(pixels) / 2);
    std::memcpy(gpu_get_vram() + y * VRAM_WIDTH + x, words, count * 4);
    if (g_psx_vram_dirty_tracking) {
        gpu_vram_dirty_mark_row_impl(y);
    }
    upload.column += int(2 * count);
    gpu.vram_write_remaining -= count;
    return count;
}

void execute() {
    gpu_history_note_command(gpu.gp0_cmd_source_addr, gpu.gp0_command,
                             uint32_t(gpu.gp0_words_collected));
    if (auto handler = GP0_COMMANDS[gpu.gp0_command[0] >> 24].execute) {
        handler();
    }
}

void begin_command(uint32_t word) {
    const int words = GP0_COMMANDS[word >> 24].words;
    if (words == GP0_OPEN_LENGTH) {
        begin_polyline(word);
        return;
    }
    if (words == 0) {
        char message[96];
        std::snprintf(message, sizeof message, "GPU GP0 unknown command 0x%02X (word 0x%08X)",
                      word >> 24, word);
        psx_fatal_halt(message);
    }
    gpu.gp0_command[0] = word;
    gpu.gp0_cmd_source_addr = gpu.gp0_next_source_addr;
    gpu.gp0_words_collected = 1;
    gpu.gp0_words_needed = words;
    if (words == 1) {
        execute();
    } else {
        gpu.gp0_state = GP0_PARAMETERS;
    }
}

void continue_command(uint32_t word) {
    gpu.gp0_command[gpu.gp0_words_collected++] = word;
    if (gpu.gp0_words_collected == gpu.gp0_words_needed) {
        gpu.gp0_state = GP0_COMMAND;
        execute();
    }
}

void take_word(uint32_t word) {
    switch (gpu.gp0_state) {
        case GP0_COMMAND:
            begin_command(word);
            break;
        case GP0_PARAMETERS:
            continue_command(word);
            break;
        case GP0_UPLOAD:
            upload_word(word);
            break;
        case GP0_POLYLINE:
            continue_polyline(word);
            break;
        case GP0_SHADED_POLYLINE:
            continue_shaded_polyline(word);
            break;
    }
}

}  // namespace

void gpu_write_gp0(uint32_t word) {
    const int phase = g_exec_phase;
    g_exec_phase = EXEC_PHASE_GPU;
    ++g_gp0_word_count;
    take_word(word);
    g_exec_phase = phase;
}

void gpu_write_gp0_words(uint32_t source, const uint8_t* words, uint32_t count) {
    const int phase = g_exec_phase;
    g_exec_phase = EXEC_PHASE_GPU;
    g_gp0_word_count += count;
    while (count > 0) {
        uint32_t taken = 1;
        if (gpu.gp0_state == GP0_UPLOAD) {
            if (const uint32_t uploaded = upload_words(words, count)) {
                source += 4 * uploaded;
                words += 4 * uploaded;
                count -= uploaded;
                continue;
            }
        } else if (gpu.gp0_state == GP0_PARAMETERS) {  // nearly always: several words at once
            taken = std::min(count, uint32_t(gpu.gp0_words_needed - gpu.gp0_words_collected));
            std::memcpy(gpu.gp0_command + gpu.gp0_words_collected, words, 4 * (taken - 1));
            gpu.gp0_words_collected += int32_t(taken - 1);
        }
        source += 4 * taken;
        words += 4 * taken;
        count -= taken;
        gpu.gp0_next_source_addr = source - 4;
        take_word(load_le<uint32_t>(words - 4));
    }
    g_exec_phase = phase;
}

void gpu_set_gp0_source(uint32_t address) {
    gpu.gp0_next_source_addr = address;
}

int gpu_gp0_command_word_count(uint32_t command) {
    return GP0_COMMANDS[command & 0xFF].words;
}
