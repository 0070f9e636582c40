// Tells a frozen game from one that only waits, and decides when a freeze is worth a dump. It has
// no state of its own: whoever samples the game keeps the samples and the policy's record.
#pragma once

#include <stdint.h>

enum {
    WEDGE_NONE = 0,
    WEDGE_STALLED = 1,   // no progress
    WEDGE_BUSY = 2,      // far too much work for the progress made
    WEDGE_SLOW = 3,      // hardly any progress
    WEDGE_FATAL = 4,     // the program ends; no sampling finds this
    WEDGE_ONE_PLACE = 5  // the same few functions all the time
};

// ---- From samples to a kind ----

typedef struct FreezeHeartbeatSample {
    uint64_t progress, work;  // counters that only grow
    uint64_t site;            // where the game was, in any form that can be compared
    uint32_t site_a, site_b;
} FreezeHeartbeatSample;

// `functions` is what freeze_window_fn_diversity returned. `explain` (may be null) answers 1 when
// the game has a reason to stay in one place.
int freeze_wedge_classify(const FreezeHeartbeatSample* samples, uint32_t count, int functions,
                          int (*explain)(uint32_t progress, uint32_t count, int functions));

// Up to nine different values. Returns 1 when it holds all nine.
typedef struct FreezeDistinctSet {
    uint32_t values[9];
    int32_t count;
} FreezeDistinctSet;

int freeze_distinct_add(FreezeDistinctSet* set, uint32_t value);

// Returns 0 when there is no such sample. A skipped one does not count.
typedef int (*FreezeFunctionSample)(uint64_t index, uint32_t* function, int* skip);

// How many different functions ran in the samples from `first`, but not before `floor`, up to
// `end`: at most 9; -1 without a sample.
int freeze_window_fn_diversity(uint64_t first, uint64_t end, uint64_t floor,
                               FreezeFunctionSample sample);

// ---- From kinds to dumps ----

// An episode begins with the first sign of a freeze and ends after 20 healthy observations. Stalls
// and all other kinds are two classes: each gets one dump in a run, and three attempts at it.
typedef struct FreezeDumpPolicy {
    int32_t dumps_written, dumps_failed, dumps_suppressed;
    int32_t healthy_streak, episode_kind;
    int32_t pending_kind;  // whose dump is being written; 0: none
    int32_t failures_other, failures_kind1;
    int32_t done_other, done_kind1;
    int32_t in_episode;
} FreezeDumpPolicy;

// 1: write a dump now, and tell freeze_dump_policy_record_result how it went.
int freeze_dump_policy_observe(FreezeDumpPolicy* policy, int kind, int paused);
void freeze_dump_policy_record_result(FreezeDumpPolicy* policy, int written);
