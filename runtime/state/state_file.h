// The whole machine as one block of numbered sections, in a file or in memory: what save slots,
// rewind and the determinism check write and read. A state fits the same BIOS and game, whatever
// else has changed in the program since. Emulation thread only.
//
// The block begins with nine words: magic, version, BIOS word, game entry, three words that name
// the way in which guest code was translated, number of sections, and what mods and the large
// memory mode change about the layout. Then come the sections (state/state_sections.h), each after
// its number, its encoding and its stored length.
#pragma once

#include "guest/cpu_state.h"
#include "state/hooks.h"

#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <vector>

using StateBytes = std::vector<uint8_t>;

inline constexpr size_t LARGEST_STATE = 64 << 20;

// The word sum of the BIOS and the start address of the game.
struct StateIdentity {
    uint32_t bios_word, game_entry;
};

// ---- Writing. The machine is to go on at cpu.pc ----

// Raw states stay in memory: they are written in place, into a block that may have been used
// before. Its old content need not be cleared.
enum class StateForm { RAW, COMPRESSED };
bool boot_state_write(const CPUState& cpu, StateIdentity identity, StateForm form,
                      StateBytes& state);

// Replaces the file as a whole or leaves it as it was; `error` then tells why.
bool boot_state_save(const CPUState& cpu, StateIdentity identity, const std::filesystem::path& path,
                     std::string* error);

// Asks for one state file, written when the game's code starts.
void boot_state_set_capture(const std::filesystem::path& path, StateIdentity identity);

// ---- Reading ----

// Why a state cannot be loaded, as its header tells: a list of reasons, empty for none.
std::string boot_state_refusal(std::span<const uint8_t> state, StateIdentity identity);

struct StateLoadOptions {
    bool (*accepts_pc)(uint32_t resume_pc) = nullptr;  // null: any address will do
    bool tell_plugins = true;
};

// Checks the whole state before it changes anything. False: it was refused, and the reason printed.
// `halfway` (may be null) tells then whether the machine was changed all the same.
bool boot_state_load(std::span<const uint8_t> state, StateIdentity identity, CPUState& cpu,
                     const StateLoadOptions& options = {}, bool* halfway = nullptr);

// A whole file of at most 64 MiB; empty, with the reason printed, when it cannot be read.
StateBytes boot_state_read_file(const std::filesystem::path& path);

double boot_state_mono_ms();
