// The guest's jumps to nowhere, for reports and the debug server. psx_unknown_dispatch_record in
// debug/hooks.h fills the log. Emulation thread only.
#pragma once

#include <cstdint>

#include "support/json_values.h"
#include "support/record_ring.h"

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
