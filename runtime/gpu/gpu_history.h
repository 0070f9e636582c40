// What the guest sent to GP0. Counts are always kept; the rings of commands, uploads and downloads
// only while somebody wants them, which is the debug server. Emulation thread only.
#pragma once

#include <cstdint>
#include <span>

#include "support/json_values.h"
#include "support/record_ring.h"

struct DrawCommand;

extern uint64_t g_gp0_word_count;
extern uint32_t g_gp0_command_counts[256];  // by the top byte of the command word

uint64_t gpu_get_gp0_count();
uint32_t gpu_get_opcode_count(uint32_t opcode);

// ---- Recording ----

extern int g_gpu_history_armed;
void gpu_history_arm();

void gpu_history_record(uint32_t source, const uint32_t* words, uint32_t count);

// A command is complete and about to run. `source` is the guest address of its first word, or
// GPU_NO_SOURCE.
inline void gpu_history_note_command(uint32_t source, const uint32_t* words, uint32_t count) {
    ++g_gp0_command_counts[words[0] >> 24];
    if (g_gpu_history_armed) {
        gpu_history_record(source, words, count);
    }
}

// ---- Commands ----

enum { GP0_RING_WORDS = 12 };

// Who sent it: the guest function and store that ran last, and registers.
struct GpuCaller {
    uint32_t frame;
    uint32_t function, store_pc;
    uint32_t ra, sp, s1, s2, a0, a1;
};

struct Gp0Record {
    uint32_t source;
    int32_t ordering_table;  // place in the list that DMA walks; -1: none
    uint32_t word_count;
    uint32_t words[GP0_RING_WORDS];
    uint32_t mixing[2];  // E1 and E6 as they were: how a copy inside VRAM mixes with older pixels
    GpuCaller caller;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using Gp0Ring = RecordRing<Gp0Record, 131072>;

const Gp0Ring& gpu_gp0_ring_get();
void gpu_gp0_ring_frame_span(uint32_t* first, uint32_t* last);
void gpu_gp0_ring_set_frozen(int on);

// ---- Transfers between CPU and VRAM ----

struct GpuTransferRecord {
    uint16_t x, y, width, height;
    uint32_t words;
    uint32_t first_words[2];
    GpuCaller caller;
    uint32_t stack[10];
};
using GpuUploads = RecordRing<GpuTransferRecord, 128>;
using GpuDownloadRing = RecordRing<GpuTransferRecord, 256>;

const GpuUploads& gpu_uploads();  // the first ones
const GpuDownloadRing& gpu_download_get();

// ---- The next shaded quads without texture, as they are drawn ----

struct GpuQuadRecord {
    int32_t x[4], y[4];
    uint32_t color[4];  // 24 bits
};

enum { GPU_QUADS_KEPT = 32 };

void gpu_arm_shaded_quad_capture();                                 // forgets the last ones
uint32_t gpu_get_shaded_quad_capture(const GpuQuadRecord** quads);  // ends it; how many

// ---- A census of drawing commands, for finding out what games draw beside the screen ----

void gpu_ws_census_set(int on);
uint64_t gpu_ws_census_seq();  // commands counted so far
// Writes those of the frames from `first` to `last` as CSV. Returns how many; -1: no file.
int gpu_ws_census_dump(uint32_t first, uint32_t last, const char* path);

// How many commands of a kind came. Tools know each by its name.
struct Gp0Statistic {
    const char* name;
    uint8_t first_opcode, last_opcode;

    uint32_t count() const;
};
std::span<const Gp0Statistic> gpu_get_gp0_stats();

// A polygon is about to be drawn.
void gpu_history_note_polygon(const DrawCommand& polygon);
