// Which of VRAM's 512 rows changed since the save-state writer last copied them. Everything that
// writes the 1x VRAM marks its rows; while tracking is off, marking costs one flag test and every
// row counts as changed. The thread that owns VRAM; threads that draw for it mark rows, too.
#pragma once

#include <stdint.h>

extern uint8_t g_psx_vram_dirty_tracking;

// Starts with every row marked, so that the first copy is whole.
void gpu_vram_dirty_set_tracking(int on);
int gpu_vram_dirty_tracking(void);

void gpu_vram_dirty_mark_row_impl(int row);  // the caller has tested the flag
void gpu_vram_dirty_mark_rows(int first_row, int count);
void gpu_vram_dirty_mark_rect(int x, int y, int w, int h);
void gpu_vram_dirty_mark_all(void);
void gpu_vram_dirty_clear(void);

int gpu_vram_dirty_any(void);
int gpu_vram_dirty_row_count(void);  // 512: copy everything
// Eight words; row r is bit r % 64 of word r / 64. Exact while the row count is below 512.
const uint64_t* gpu_vram_dirty_mask(void);

// PSX_NET_VRAM_DIRTY_VERIFY: compare the row-wise copy with the whole VRAM.
int gpu_vram_dirty_verify_enabled(void);
