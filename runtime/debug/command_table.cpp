#include "debug/commands/command.h"

void reply_no_records(const char*, Reply& reply) {
    reply.add({{"total", 0}, {"available", 0}, {"entries", list({})}, {"emitted", 0}});
}

void add_zeros(Reply& reply, std::initializer_list<const char*> names) {
    for (const char* name : names) {
        reply.add({{name, 0}});
    }
}

std::span<const CommandFamily> debug_commands() {
    static const CommandFamily families[] = {
        audio_commands,       card_commands,        cdrom_commands,      code_probe_commands,
        disc_commands,        event_commands,       frame_commands,      function_commands,
        geometry_commands,    gpu_commands,         host_input_commands, host_time_commands,
        interpreter_commands, interrupt_commands,   memory_commands,     memory_watch_commands,
        mod_commands,         movie_commands,       overlay_commands,    pad_commands,
        profiling_commands,   render_pass_commands, renderer_commands,   save_state_commands,
        screenshot_commands,  serial_commands,      thread_commands,     video_commands,
        widescreen_commands};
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
