#include "guest/dispatch_state.h"

int g_psx_dispatch_depth;
int g_psx_call_bail;

uint64_t g_psx_bail_first;
uint64_t g_psx_bail_resolved;
uint64_t g_psx_bail_flattened;

uint64_t g_dispatch_static_hits;
uint32_t g_debug_current_func_addr;

int g_psx_cps_mode;
uint32_t g_psx_game_text_crc32;
int g_pc0_reason;

PsxFunctionOverrideHook g_psx_func_override_hook;
uint64_t g_psx_func_override_groups;
