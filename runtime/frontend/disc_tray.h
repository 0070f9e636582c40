// The one place where the disc is changed while the game runs. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

enum {
    DISC_REQUEST_MENU = 1,
    DISC_REQUEST_HOTKEY,
    DISC_REQUEST_DEBUG_SELECT,
    DISC_REQUEST_DEBUG_REINSERT,
    DISC_REQUEST_DEBUG_MENU,
    DISC_REQUEST_MOD
};

enum { DISC_CHANGED = 0, DISC_NO_ROSTER, DISC_OUT_OF_RANGE, DISC_NETPLAY, DISC_OPEN_FAILED };

// One attempt to change the disc. Discs count from 1; 0 is none, or the one that is in.
struct PsxDiscTrayLogEntry {
    uint64_t cycle;
    int32_t origin;  // DISC_REQUEST_...
    int32_t requested;
    int32_t from, to;
    int32_t result;          // DISC_...
    int32_t rewind_dropped;  // snapshots of the other disc that were thrown away

    void list_fields(uint64_t number, JsonObject& fields) const;
};
using DiscTrayLog = RecordRing<PsxDiscTrayLogEntry, 32>;

void psx_disc_tray_reset_session();

// Called after a change to another disc, with its number from 1 and its image. Null removes it.
void psx_disc_tray_set_host_hook(void (*changed)(void* user, int disc, const char* image),
                                 void* user);

// A game on one disc has none to choose from: 0, 0 and null.
int psx_disc_tray_disc_count();
int psx_disc_tray_mounted_disc();
const char* psx_disc_tray_disc_path(int disc);

// Puts a disc into the drive; 0 takes the present one out and in again. Returns DISC_...
int psx_disc_tray_cycle(int disc, int origin);

// What a mod wants in this frame. Each wish is tried once. -1 when there was nothing to do.
int psx_disc_tray_auto_poll(int disc, int allowed);

const char* psx_disc_tray_result_name(unsigned result);
const char* psx_disc_tray_origin_name(unsigned origin);

const DiscTrayLog& psx_disc_tray_log();
