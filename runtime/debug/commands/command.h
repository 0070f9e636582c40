// The debug server's commands. Each file in this folder holds a family of them and ends in its rows
// of the table. Handlers run on the emulation thread while the guest stands between two
// instructions; they may run on the small stack of a guest fiber, so large buffers live elsewhere.
#pragma once

#include <span>

#include "debug/reply.h"
#include "debug/request.h"

struct Command {
    const char* name;
    const char* arguments;  // the keys that it reads
    void (*run)(const char* request, Reply& reply);
};

using CommandFamily = std::span<const Command>;

extern const CommandFamily frame_commands, memory_commands, profiling_commands;

// All of them.
std::span<const CommandFamily> debug_commands();
const Command* find_debug_command(std::string_view name);  // null: there is none
