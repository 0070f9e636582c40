// The machine's fields by name, as the sections of a state list them: for reports, for debug
// commands and to tell where two runs of the same game differ. Looking changes nothing. Emulation
// thread only.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "guest/cpu_state.h"
#include "state/state_sections.h"
#include "support/bytes.h"

// One section with what the machine holds now.
struct StateView {
    const StateSection* section;
    std::vector<SnapshotField> fields;
    std::vector<uint8_t> bytes;

    int64_t number(const SnapshotField& field, size_t index = 0) const;
    int64_t operator[](std::string_view name) const;  // of a field that is one number
};

StateView view_state(const StateSection& section, const CPUState& cpu);
StateView view_device(uint32_t section);  // SECTION_..., of a device beside the CPU

// All sections but those that are nothing but memory.
std::vector<StateView> view_devices(const CPUState& cpu);

// "cdrom.index 1/3": the first field in which they differ, with both values; "" when none does.
std::string first_difference(const std::vector<StateView>& a, const std::vector<StateView>& b);
