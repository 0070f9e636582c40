// Fingerprints of the machine, one for each of its parts, to tell in which of them two runs of the
// same game differ. Taking them changes nothing. Emulation thread only.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "guest/cpu_state.h"

enum StatePart {
    PART_CPU,
    PART_CLOCK,  // guest time, interrupt controller, instruction cache
    PART_ROOT_COUNTERS,
    PART_RAM,
    PART_DIRTY_PAGES,
    PART_PICTURE,
    PART_SOUND_AND_FILM,
    PART_CDROM,
    PART_SCRATCHPAD,
    PART_DMA,
    PART_SIO_REGISTERS,
    PART_SIO_PADS,
    PART_SIO_CARDS,
    PART_SIO_PACE,
    STATE_PARTS
};

struct StateDigest {
    std::array<uint32_t, STATE_PARTS> parts = {};
    uint32_t plugins = 0;  // what the mods of a netplay session say; 0 without them

    uint32_t operator[](StatePart part) const { return parts[part]; }

    // The first five parts and the plugins in one word.
    uint32_t core() const;
};

// cpu.pc counts too; a caller that does not care where the guest stands passes a copy with 0.
StateDigest digest_state(const CPUState& cpu);

// The short names of the parts that differ, with commas between; empty when none does.
std::string differing_parts(const StateDigest& a, const StateDigest& b);
