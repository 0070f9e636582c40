// What plugins keep in save states. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

int psx_mod_snapshot_ready(void);  // 0: an active mod cannot be captured right now

// Names the layout of the active plugins' blocks; 0 without any.
uint32_t psx_mod_snapshot_layout_cookie(void);
int psx_mod_snapshot_layout_cookie_matches(uint32_t cookie);

// 1 on success; without anything to store the block is null and its size 0. The caller frees it.
int psx_mod_snapshot_capture(uint8_t** block, uint32_t* size);
int psx_mod_snapshot_validate(const uint8_t* block, uint32_t size);
int psx_mod_snapshot_read(const uint8_t* block, uint32_t size);

// Tells plugins that a state was loaded.
void psx_mod_snapshot_notify_loaded(const uint8_t* state, uint32_t size);
void mod_runtime_on_savestate_loaded(void);  // applies the plan's changes to memory again

PSX_C_END
