// What the guest does at chosen addresses: probes count arrivals and keep registers, the cycle
// watch measures the guest time between two places, and the list of BIOS calls tells who asked the
// kernel for what, and the read watch lists the loads from a piece of RAM. Compiled code shows
// where its blocks begin: functions, the targets of branches, the places behind calls. Interpreted
// code shows every instruction. What a mod runs in place of guest code they do not see. Emulation
// thread only.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

// ---- PC probes ----

enum { PC_PROBES = 16, PC_SAMPLES = 64, PC_SAMPLES_FROM_ENVIRONMENT = 48 };

struct PcSample {
    uint64_t cycle;
    uint32_t t0, fp, v0, frame;
};

struct PcProbe {
    uint32_t pc;  // physical
    uint64_t count;
    uint32_t t0_zero, t0_nonzero;
    PcSample last;
    uint32_t first_count;
    PcSample first[PC_SAMPLES];  // up to the limit
};

// Sets of addresses in the game's intro, by what they tell about it. Other numbers are the first.
enum {
    PC_PROBES_INTRO = 1,
    PC_PROBES_ORDERING_TABLE,
    PC_PROBES_WOOD,
    PC_PROBES_DEPTH,
    PC_PROBES_WOOD_LISTS
};

// Both add to the probes that are there, leave out what is probed already, and stop when all are
// in use. The list holds numbers (0x... or decimal) with commas or blanks between them.
void pc_probe_add_preset(int preset);
void pc_probe_parse_list(const char* list);

int pc_probe_arm();                      // returns how many there are; without one nothing is armed
void pc_probe_clear();                   // also disarms; the limit stays
void pc_probe_limit_samples(int limit);  // of first arrivals for each probe, clamped to 1..64
int pc_probe_sample_limit();             // 32 at first
const PcProbe* pc_probe_get(int index);  // null past the last one

// ---- Cycle watch ----

struct CycleHit {
    uint32_t pc;      // physical
    uint64_t cycles;  // since the start was reached; without an end, since power-on

    void list_fields(uint64_t number, JsonObject& to) const;
};

struct CycleWatch {
    uint32_t start, end;  // as they were asked for; end 0: none
    uint32_t max_hits = 16;
    RecordRing<CycleHit, 1024> hits;
};

// Each way from `start` to `end` is a hit; with an end of 0 each arrival at `start`. Forgets older
// hits, and ends by itself after `max_hits`, clamped to what is kept.
void cycle_watch_arm(uint32_t start, uint32_t end, int max_hits);
void cycle_watch_clear();  // disarms it and forgets the places and the hits
int cycle_watch_is_armed();
const CycleWatch& cycle_watch_get();

// ---- The first arrival in a range of addresses ----

struct RangeWatch {
    int active;
    uint32_t first, end;  // guest addresses as they are reached, not physical ones
    uint64_t hits;        // of all ranges ever watched

    // The registers at the hit that ended the watch.
    uint32_t pc, ra, a[4], sp, frame;
};

void range_watch_arm(uint32_t first, uint32_t end);
void range_watch_disarm();
const RangeWatch* range_watch_get();

// ---- BIOS calls ----

struct BiosCall {
    uint32_t table;     // 0xA0, 0xB0 or 0xC0
    uint32_t number;    // 0 to 0xFF
    uint32_t handler;   // guest address; 0: not reached yet, or the host answered
    uint32_t function;  // the BIOS function that was dispatched last before
    uint32_t a[4], ra;
    uint32_t frame;
    int in_exception;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using BiosCallRing = RecordRing<BiosCall, 65536>;

void bios_calls_arm(int on);
const BiosCallRing& bios_calls_get();
uint64_t bios_calls_count(uint32_t table, uint32_t number);

// ---- Reads of a piece of RAM during one frame ----
// While there is something to watch, all loads go through the memory bus.

enum { WATCHED_READS_KEPT = 400000 };  // the first ones; the rest is only counted

struct WatchedRead {
    uint64_t cycle;
    uint32_t offset;  // in RAM, of the word
    uint32_t value;
};

// RAM offsets from `first` up to `end`; none when there is nothing between them.
void read_watch_set_range(uint32_t first, uint32_t end);

// The frame to record, by s_frame_count; -1: none. Forgets what was recorded.
void read_watch_set_frame(int64_t frame);
int64_t read_watch_frame();

uint32_t read_watch_get(const WatchedRead** reads);  // returns how many
uint32_t read_watch_missed();

// ---- The guest's jumps to nowhere, for reports, too ----

// A guest address that no host function answered to, with the registers of the jump.
struct UnknownDispatch {
    uint32_t address, physical;
    uint32_t ra, a0, a1;
    uint32_t frame;

    void list_fields(uint64_t number, JsonObject& to) const;
};
using UnknownDispatchRing = RecordRing<UnknownDispatch, 65536>;

const UnknownDispatchRing& crash_trace_unknown_get();
uint32_t crash_trace_unknown_unique_get();  // different targets, of the first 1024
