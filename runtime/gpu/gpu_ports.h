// The GPU as the guest's bus sees it: the drawing port (GP0 at 0x1F801810) and the control port
// (GP1 at 0x1F801814), with the display geometry that every presenter reads. The memory bus and DMA
// call the port functions; the 1 MiB of VRAM belongs to this module for the whole run.
// Emulation thread only.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "gpu/pixel_rect.h"

#define GPU_NO_SOURCE 0xFFFFFFFFu  // a GP0 word that does not come from guest memory

// Where the displayed picture lies in VRAM, and where it stands in the frame that goes out.
typedef struct GpuDisplayInfo {
    uint32_t display_x;     // top-left corner in VRAM
    uint32_t display_y;     //
    uint32_t width;         // 4..640 pixels
    int32_t height;         // rows of picture
    uint32_t frame_height;  // rows of the frame that goes out
    uint32_t frame_y;       // its row at which the picture starts
    uint32_t skip_rows;     // VRAM rows below display_y that stay hidden above the picture
    int32_t center_shift;   // rows by which the picture stands below the usual centre
    uint32_t depth24;       // 1: three bytes a pixel
    uint32_t blanked;       // 1: the display is switched off
} GpuDisplayInfo;

void gpu_init(void);
// 1 PAL, 0 NTSC: what the display starts with, and shows from now on.
void gpu_set_power_on_video_mode(int pal);
void gpu_reset_state(int clear_vram);

uint32_t gpu_read_gpustat(void);
uint32_t gpu_read_gpuread(void);
void gpu_write_gp0(uint32_t word);
void gpu_write_gp1(uint32_t word);
// The same for consecutive little-endian words from this guest address.
void gpu_write_gp0_words(uint32_t source, const uint8_t* words, uint32_t count);

int gpu_gp0_is_idle(void);  // the next word begins a command

// Guest address of the next GP0 word, or GPU_NO_SOURCE.
void gpu_set_gp0_source(uint32_t address);
// Words of a GP0 command, by its top byte; -1 polyline of open length.
int gpu_gp0_command_word_count(uint32_t command);

GpuDisplayInfo* gpu_get_display_info(GpuDisplayInfo* info);
int gpu_display_is_depth24(void);
int gpu_rows_per_line(void);  // of VRAM, for each line of the television: 2 when interlaced
// Each pointer may be null.
void gpu_get_crtc_debug(int* h_x1, int* h_x2, int* v_y1, int* v_y2, int* hres1, int* hres2);
void gpu_get_draw_area(int out[6]);  // left, top, right, bottom, offset x, offset y

uint16_t* gpu_get_vram(void);
uint16_t* gpu_get_vram_ptr(void);
size_t gpu_get_vram_bytes(void);
// The part of an unfinished upload that has arrived: up to two rectangles of x, y, width and
// height, which wrap at VRAM's edges. Only the copy in RAM has them yet. Returns their number.
int gpu_received_upload(int rects[2][4]);
// A pixel as the current renderer has it; 0 outside VRAM.
uint16_t gpu_vram_peek(uint32_t x, uint32_t y);

// Every register as " name hex" in one line; for comparing two runs.
int gpu_cosim_dump(char* text, int size);

// GP1 words without a meaning.
extern uint64_t g_gp1_unknown_commands;

// VBlanks forced on a guest that polls GPUSTAT without end (PSX_POLLHACK_VBLANK=1).
extern uint64_t g_pollhack_vblank_count;
