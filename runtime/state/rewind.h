// A short history of machine states, one every few frames, and the panel in which the player picks
// one to go on from. Off unless the settings, PSX_REWIND or a plugin turn it on. Emulation thread
// only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "guest/cpu_state.h"
#include "state/hooks.h"

// ---- Session: the settings first, then configure ----

void psx_rewind_set_enabled(bool on);
void psx_rewind_set_depth(int snapshots);  // the nearest of 50, 100, 150, 200
void psx_rewind_set_interval(int frames);  // the nearest of 1, 4, 8, 12, 15
void psx_rewind_set_title_blocked(bool blocked);

// Both words as in savestate_configure. False when rewind is off.
bool psx_rewind_configure(uint32_t bios_word, uint32_t game_entry);
void psx_rewind_shutdown(void);

// Returns how many snapshots were thrown away.
int psx_rewind_discard_history(void);

// ---- Queries ----

bool psx_rewind_needs_present(void);  // the panel is open or moving
uint32_t psx_rewind_snap_count(void);

// ---- Once per guest frame ----

void psx_rewind_note_frame(void);
void psx_rewind_present_tick(uint64_t now_ms);  // moves the panel

// ---- The panel ----

// Opens or closes it. False when refused; the player has then been told why.
bool psx_rewind_toggle(void);

// What the player holds down now; new presses and repeats are found here.
void psx_rewind_nav_held(bool older, bool newer, bool accept, bool cancel, uint64_t now_ms);

float psx_rewind_slide(void);  // 0: hidden, 1: fully shown

// The panel's picture, 0xAARRGGBB, which rewind keeps. False, and no picture, while it is hidden.
bool psx_rewind_overlay_image(const uint32_t** pixels, int* width, int* height);

// ---- Snapshots by tick --------------------------------------------------------------------------

// A fixed number of machine states, each known by its tick. A new one is written into a spare
// block, which then trades places with the state that it replaces: once the ring is full, nothing
// is allocated any more.
class SnapshotRing {
  public:
    using Block = std::vector<uint8_t>;

    explicit SnapshotRing(size_t depth);  // 0: 40 states; 512 at most

    // `write` gets a block that may hold an old state; false, or an empty block, when there is
    // nothing to keep: the ring is then as before. A full ring gives up its oldest state.
    bool capture(uint32_t tick, const std::function<bool(Block& block)>& write);

    // Null when there is no state of this tick. The ring keeps it.
    const Block* find(uint32_t tick) const;

    bool drop(uint32_t tick);
    size_t drop_after(uint32_t tick);  // returns how many
    void clear();

    size_t depth() const { return slots_.size(); }
    size_t count() const;
    uint32_t oldest_tick() const;  // 0 when the ring is empty
    uint32_t newest_tick() const;

  private:
    struct Slot {
        bool used = false;
        uint32_t tick = 0;
        Block state;
    };

    Slot& place_for(uint32_t tick);

    std::vector<Slot> slots_;
    Block spare_;
};
