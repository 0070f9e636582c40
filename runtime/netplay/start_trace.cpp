#include "netplay/start_trace.h"

#include <SDL3/SDL.h>

#include <cstdio>
#include <string_view>

#include "input/console_pads.h"
#include "support/environment.h"

namespace {

// A switch that is on if its environment variable is exactly "1". The first query logs `notice`
// (may be null) if it is on.
class Trace {
  public:
    constexpr Trace(const char* name, const char* notice) : name_(name), notice_(notice) {}

    int on() {
        if (state_ < 0) {
            const char* const value = environment_text(name_);
            state_ = value && std::string_view(value) == "1";
            if (state_ && notice_) {
                std::fprintf(stderr, "tessarune: %s\n", notice_);
            }
        }
        return state_;
    }

  private:
    const char* name_;
    const char* notice_;
    int state_ = -1;  // -1: the variable hasn't been read yet
};

Trace bisect(
    "PSX_START_BISECT",
    "start-bisect ON (PSX_START_BISECT=1 — every SDL/cap/stage/sio Start sample; hold Start "
    "1s offline + online; compare streams)");
// Each of these disables one step of a netplay session, to find the step that changes the input.
Trace no_update("PSX_START_BISECT_NO_GC_UPDATE_IN_ADMIT",
                "start-bisect NO GameControllerUpdate in admit spin");
Trace no_tip_hold("PSX_START_BISECT_NO_TIPHOLD_CAPTURE", "start-bisect NO TipHold capture refresh");
Trace no_catchup("PSX_START_BISECT_NO_CATCHUP", "start-bisect NO catch-up budget");
Trace no_replay("PSX_START_BISECT_NO_REPLAY_PRODUCE", "start-bisect NO Replay tip produce");

Trace spin("PSX_START_BISECT_SPIN", nullptr);

Trace consumer(
    "PSX_START_CONSUMER",
    "start-consumer ON (PSX_START_CONSUMER=1 — per-sim Start bit at SIO apply; hold Start "
    "offline + online; compare game-visible timelines)");

// What was last logged for a pad slot.
struct Seen {
    bool any = false;
    int start = 0;
    uint32_t frame = 0;
};

constexpr int PAD_SLOTS = 3;

struct {
    uint32_t samples = 0, notes = 0, offline_frames = 0;
    Seen slots[PAD_SLOTS];
} state;

const char* sample_text(int sample) {
    return sample < 0 ? "na" : sample ? "1" : "0";
}

uint32_t now_ms() {
    return uint32_t(SDL_GetTicks());
}

}  // namespace

int psx_start_bisect_enabled() {
    return bisect.on();
}
int psx_start_bisect_no_gc_update_in_admit() {
    return no_update.on();
}
int psx_start_bisect_no_tiphold_capture() {
    return no_tip_hold.on();
}
int psx_start_bisect_no_catchup() {
    return no_catchup.on();
}
int psx_start_bisect_no_replay_produce() {
    return no_replay.on();
}
int psx_start_bisect_spin_log() {
    return spin.on();
}

void psx_start_bisect_log(const char* path, uint32_t frame, int device, int captured, int debounced,
                          int serial_port, int latch, int tip_hold, int resimulating) {
    if (!bisect.on()) {
        return;
    }
    std::fprintf(
        stderr,
        "tessarune: start-bisect n=%u mode=offline path=%s wall_ms=%u sim=%u sdl=%s cap=%s "
        "deb=%s sio=%s latch=%d tip_hold=%d resim=%d\n",
        ++state.samples, path ? path : "?", now_ms(), frame, sample_text(device),
        sample_text(captured), sample_text(debounced), sample_text(serial_port), latch != 0,
        tip_hold != 0, resimulating != 0);
}

int psx_start_consumer_enabled() {
    return consumer.on();
}

uint32_t psx_start_consumer_offline_frame() {
    return consumer.on() ? ++state.offline_frames : 0;
}

void psx_start_consumer_note(int slot, uint32_t frame, uint16_t buttons) {
    if (!consumer.on() || slot < 0 || slot >= PAD_SLOTS) {
        return;
    }
    const int start = !(buttons & BUTTON_START);
    Seen& seen = state.slots[slot];
    if (seen.any && seen.frame == frame && seen.start == start) {
        return;
    }
    const char* const edge = !seen.any || seen.start == start ? "-" : start ? "↓" : "↑";
    std::fprintf(stderr,
                 "tessarune: start-consumer n=%u mode=offline sim=%u slot=%d start=%d edge=%s "
                 "buttons=%04x wall_ms=%u resim=0\n",
                 ++state.notes, frame, slot, start, edge, buttons, now_ms());
    seen = {true, start, frame};
}
