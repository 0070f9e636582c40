// What the program has in place of a BIOS and a game until there is generated code: enough for the
// launcher, whose first-run set-up makes them from the player's disc and builds the program again.
// Without a BIOS no guest code ever runs, so these answers are never put to the test.
#include "guest/bios_backends.h"
#include "guest/compiled_code.h"
#include "guest/disc_read_fast_path.h"

#include <initializer_list>

const PsxBiosBackend* const psx_bios_builtin_registry[] = {nullptr};
const uint32_t psx_bios_builtin_registry_count = 0;

void psx_lle_OpenBIOS_func_1FC03A78(CPUState*) {}

int psx_game_address_in_text(uint32_t) {
    return 0;
}
int psx_game_is_function_entry(uint32_t) {
    return 0;
}
int psx_game_text_native_ok(uint32_t) {
    return 0;
}
int psx_game_text_native_ok_full(uint32_t) {
    return 0;
}
int psx_dispatch_game_compiled(CPUState*, uint32_t) {
    return 0;
}

int psx_run_game_compiled(CPUState*, uint32_t, uint32_t) {
    return 0;
}

int psx_overlay_dispatch(CPUState*, uint32_t) {
    return 0;
}
int psx_overlay_static_can_dispatch(uint32_t) {
    return 0;
}
int psx_overlay_static_entry_count() {
    return 0;
}
int psx_overlay_static_entry_stats(int, uint32_t*, uint32_t*, uint64_t*) {
    return 0;
}
void psx_overlay_static_get_stats(uint64_t* checks, uint64_t* hits, uint64_t* variant_misses,
                                  uint64_t* address_misses) {
    for (uint64_t* counter : {checks, hits, variant_misses, address_misses}) {
        if (counter) {
            *counter = 0;
        }
    }
}
