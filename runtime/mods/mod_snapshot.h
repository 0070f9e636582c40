// What plugins keep in save states: named sections that travel with states, rewind and the
// self-check, all in one block. A section counts while the package with its name takes part in the
// plan. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- For plugins: 1, or 0 when refused ----------------------------------------------------------
// Ids are package ids.

typedef struct PSXModSnapshotProvider {
    uint32_t version;  // of the payload's layout; not 0
    uint32_t (*size)(void);
    int (*write)(void* to, uint32_t size);  // exactly `size` bytes
    int (*validate)(const void* payload, uint32_t size);
    void (*restore)(const void* payload, uint32_t size);
    int (*ready)(void);  // null: always. 0: no state may be saved or loaded now
} PSXModSnapshotProvider;

int psx_mod_register_snapshot_provider(const char* id, const PSXModSnapshotProvider* provider);

// Delays snapshots. With a version it also accepts the section that an older plugin kept, which is
// validated but not restored; then `validate` is needed.
int psx_mod_register_snapshot_guard(const char* id, int (*ready)(void), uint32_t version,
                                    int (*validate)(const void* payload, uint32_t size));

// Called with the whole state after every successful load.
int psx_mod_register_snapshot_loaded_observer(const char* id,
                                              void (*loaded)(const uint8_t* state, uint32_t size));

// ---- For save states ----------------------------------------------------------------------------

int psx_mod_snapshot_ready(void);  // 0: an active mod cannot be captured right now

// Names the layout of the active plugins' sections; 0 without any.
uint32_t psx_mod_snapshot_layout_cookie(void);
int psx_mod_snapshot_layout_cookie_matches(uint32_t cookie);

// 1 on success; without anything to store the block is null and its size 0. The caller frees it.
int psx_mod_snapshot_capture(uint8_t** block, uint32_t* size);
int psx_mod_snapshot_validate(const uint8_t* block, uint32_t size);
int psx_mod_snapshot_read(const uint8_t* block, uint32_t size);

// Tells plugins that a state was loaded.
void psx_mod_snapshot_notify_loaded(const uint8_t* state, uint32_t size);
void mod_runtime_on_savestate_loaded(void);  // applies the plan's changes to memory again

// The executable's bytes under the plan's changes, so that a state that is loaded without the mod
// gets them back. Nothing while no mod has changed any.
uint32_t mod_code_snapshot_bytes(void);
int mod_code_snapshot_write(void* to);
int mod_code_snapshot_validate(const void* from, uint32_t size);
int mod_code_snapshot_read(const void* from, uint32_t size);

// Whether the package takes part in save states now.
int mod_runtime_snapshot_package_active(const char* package);

PSX_C_END
