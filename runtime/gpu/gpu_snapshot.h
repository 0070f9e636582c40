// The GPU's registers as bytes: section 7 of save states, the undo of extra render passes, and a
// hash that tells whether a pass left traces. VRAM is section 8 and travels through
// `gr_vram_transfer_out` and `gr_vram_transfer_in`. Emulation thread only.
#pragma once

#include <stdint.h>

uint32_t gpu_snapshot_bytes(void);
// `buffer` has gpu_snapshot_bytes() bytes. 1 on success.
int gpu_snapshot_write(void* buffer);
// 1 when these bytes are a state that gpu_snapshot_read would take; changes nothing.
int gpu_snapshot_validate(const void* data, uint32_t length);
// 1 on success; 0 changes nothing.
int gpu_snapshot_read(const void* data, uint32_t length);

// The same bytes for a second run that is compared with this one.
uint32_t gpu_cosim_snapshot_bytes(void);
int gpu_cosim_snapshot_write(void* buffer);

// Around an extra render pass: also of the DMA channels and of what mods say about packets. One
// checkpoint at most: a second save replaces it, restoring uses it up.
int gpu_pass_checkpoint_save(void);
void gpu_pass_checkpoint_restore(void);
uint64_t gpu_pass_state_hash(void);
