// Overlay code that was compiled after the program itself: libraries beside the program, loaded
// when guest code reaches an address that they cover. Dispatch and the interpreter ask here first.
// Start-up's worker prepares it before the guest runs; then emulation thread only.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// ---- Running ----

// Whether there is any library at all; before that nothing here costs more than this test.
extern int g_overlay_code_known;

int overlay_loader_dispatch_known(CPUState* cpu, uint32_t pc);
int overlay_loader_call_known(CPUState* cpu, uint32_t target);

// 1 when a library's function ran; cpu->pc then holds the next address. 0: nothing was changed.
static inline int overlay_loader_dispatch(CPUState* cpu, uint32_t pc) {
    return g_overlay_code_known && overlay_loader_dispatch_known(cpu, pc);
}

// The same for a call from the interpreter.
static inline int overlay_loader_call_native(CPUState* cpu, uint32_t target) {
    return g_overlay_code_known && overlay_loader_call_known(cpu, target);
}

// Whether a library has a function that begins at this physical address.
int overlay_loader_is_candidate(uint32_t physical);

// A generated overlay function was entered at an address that it cannot resume at.
CPUState* psx_native_bad_entry(CPUState* cpu, uint32_t function, uint32_t pc);
void overlay_loader_bad_entry_stats(uint32_t* function, uint32_t* pc, uint64_t* count);

// Calls from the interpreter in progress that must end as a whole.
extern int g_call_unit_depth;

// Set while a library's function runs; called before a store, it charges the guest cycles that the
// function has counted so far.
extern void (*g_overlay_flush_pending_cycles)(void);

// ---- Code in RAM changes: the function that is running, any watched page, all of RAM ----

void overlay_loader_active_write_check(uint32_t physical, uint32_t width);
void overlay_loader_note_code_write(void);

// The last store of the guest changed this instruction. Before the word itself changes.
void overlay_loader_note_changed_instruction(uint32_t physical);

// The last dispatch of this address found no native code, and nothing has changed since.
int overlay_loader_has_nothing_at(uint32_t pc);
void overlay_loader_resync_validation_after_restore(void);

// The CRC-32 of the code that was last compared for a library; 0: none yet, or not in RAM.
uint32_t overlay_loader_last_crc(void);

// ---- Leaving by a long jump ----

// What running library functions have raised. core/cpu/guest_nesting.h keeps it with the rest.
typedef struct OverlayNesting {
    const struct OverlayCall* innermost;
    uint32_t entry;
    void (*flush_pending_cycles)(void);
} OverlayNesting;
OverlayNesting overlay_loader_nesting_take(void);  // charges pending cycles
void overlay_loader_nesting_put(const OverlayNesting* nesting);

// Before a long jump to the scheduler leaves library functions.
void overlay_loader_shadow_scheduler_escape_fixup(void);

// 1: a function is being compared, and the thread switch that it asks for does not happen.
int overlay_loader_shadow_native_thread_switch_bail(void);
int psx_overlay_shadow_diff_active(void);

// ---- Libraries on disk ----

// Finds the libraries of a game under the cache folder. Everything else here answers "none" before
// it is done. `game_code` tells versions of the game's configuration apart.
void overlay_loader_init(const char* cache_root, const char* game_key, uint32_t game_code);

// Looks for new ones.
void overlay_loader_rescan(void);

// While frozen, no library is loaded.
void overlay_loader_set_load_freeze(int frozen);
int overlay_loader_load_frozen(void);
void overlay_loader_clear_lazy_miss(void);
int overlay_loader_registered_count(void);  // functions whose code is in RAM
int overlay_loader_is_full(void);           // more libraries would not be used

// For a service that delivers single libraries: opens one that lies in the cache; null: it is not
// taken. A prepared one is committed (returns the functions that it brought, 0: none, -1: they were
// there already) or discarded, once.
typedef struct OverlayPublished OverlayPublished;
OverlayPublished* overlay_loader_prepare_published(const char* path);
int overlay_loader_commit_published(OverlayPublished* published);
void overlay_loader_discard_prepared(OverlayPublished* published);

// Whether a library with these words in its name is there, and all of its code in RAM.
int overlay_loader_has_cached_crc(uint32_t region, uint32_t crc);

PSX_C_END
