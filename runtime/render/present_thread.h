// A thread that waits for the display in the place of the one that draws. That one draws a frame
// into a slot, hands it on and gets the next free slot; this one shows them in order. What a slot
// is and how it is shown is the caller's matter. The thread that draws, unless noted.
#pragma once

#include <cstdint>

struct PresentThreadConfig {
    int slots = 3;  // 2 to 4
    // On the thread: before its first frame, and after its last. False: it can't work.
    bool (*own_context)(bool take);
    // Shows the slot. The result stays with it until it is drawn into again.
    uint64_t (*present)(int slot, uint64_t item);
    void (*dispose)(uint64_t result) = nullptr;  // of results that nobody took
};

bool pt_start(const PresentThreadConfig& config);
void pt_stop();  // after everything was shown
bool pt_running();
int pt_current();  // the slot to draw into; -1 when it doesn't run

// Hands the current slot on, and waits until there is another one. `previous` gets what came of
// that one's last frame, or 0; without it, the result is disposed of.
int pt_submit(uint64_t item, uint64_t* previous);
void pt_drain();  // until nothing waits to be shown

struct PresentThreadStats {
    uint64_t submits, presents;
    uint64_t waits, wait_ns;  // of pt_submit
    uint64_t present_ns, longest_present_ns;
    int32_t slots, most_queued;
};
PresentThreadStats pt_get_stats();  // any thread; zeros before the first start
