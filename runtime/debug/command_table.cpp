#include "debug/commands/command.h"

std::span<const CommandFamily> debug_commands() {
    static const CommandFamily families[] = {frame_commands, memory_commands, profiling_commands};
    return families;
}

const Command* find_debug_command(std::string_view name) {
    for (const CommandFamily& family : debug_commands()) {
        for (const Command& command : family) {
            if (name == command.name) {
                return &command;
            }
        }
    }
    return nullptr;
}
