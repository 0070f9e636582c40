// The debug server's commands. Each file in this folder holds a family of them and ends in its rows
// of the table; what only one renderer can tell is in that renderer's folder. Handlers run on the
// emulation thread while the guest stands between two instructions; they may run on the small stack
// of a guest fiber, so large buffers live elsewhere.
#pragma once

#include <algorithm>
#include <span>

#include "debug/reply.h"
#include "debug/request.h"
#include "state/state_sections.h"

struct Command {
    const char* name;
    // The keys that it reads: numbers, or what stands behind the name. tools/ask.py lists the
    // kinds and sends what developers type as the command takes it.
    const char* arguments;
    void (*run)(const char* request, Reply& reply);
    // SECTION_..., of the device that the command shows. Asked with fields=1, it answers with all
    // that the device lists in a save state, too.
    uint32_t device = 0;
};

using CommandFamily = std::span<const Command>;

extern const CommandFamily AUDIO_COMMANDS, CARD_COMMANDS, CDROM_COMMANDS, CODE_PROBE_COMMANDS,
    DISC_COMMANDS, FRAME_COMMANDS, FUNCTION_COMMANDS, GEOMETRY_COMMANDS, GPU_COMMANDS,
    HOST_INPUT_COMMANDS, HOST_TIME_COMMANDS, INTERPRETER_COMMANDS, INTERRUPT_COMMANDS,
    MEMORY_COMMANDS, MEMORY_WATCH_COMMANDS, MOD_COMMANDS, MOVIE_COMMANDS, OVERLAY_COMMANDS,
    PAD_COMMANDS, PROFILING_COMMANDS, RENDER_PASS_COMMANDS, RENDERER_COMMANDS, SAVE_STATE_COMMANDS,
    SCREENSHOT_COMMANDS, SERIAL_COMMANDS, THREAD_COMMANDS, VIDEO_COMMANDS, WIDESCREEN_COMMANDS;

// The first record to show when a request asks for the newest ones: as many as `key` says, `usual`
// without it.
template <typename Ring>
uint64_t first_of_newest(const char* request, const Ring& ring, int usual,
                         int most = int(Ring::CAPACITY), const char* key = "count") {
    return ring.newest_from(uint64_t(json_get_count(request, key, usual, 1, most)));
}

// For traces that this system does not keep: tools that ask for them find them empty.
void reply_no_records(const char* request, Reply& reply);
inline void reply_done(const char*, Reply&) {}

// All of them.
std::span<const CommandFamily> debug_commands();
const Command* find_debug_command(std::string_view name);  // null: there is none

void run_debug_command(const Command& command, const char* request, Reply& reply);
