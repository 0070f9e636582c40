#include <vector>

#include "debug/commands/command.h"
#include "state/state_fields.h"
#include "support/assertions.h"

void reply_no_records(const char*, Reply& reply) {
    reply.add({{"total", 0}, {"available", 0}, {"entries", list({})}, {"emitted", 0}});
}

std::span<const CommandFamily> debug_commands() {
    static const CommandFamily FAMILIES[] = {
        AUDIO_COMMANDS,       CARD_COMMANDS,       CDROM_COMMANDS,        CODE_PROBE_COMMANDS,
        DISC_COMMANDS,        FRAME_COMMANDS,      FUNCTION_COMMANDS,     GEOMETRY_COMMANDS,
        GPU_COMMANDS,         HOST_INPUT_COMMANDS, HOST_TIME_COMMANDS,    INTERPRETER_COMMANDS,
        INTERRUPT_COMMANDS,   MEMORY_COMMANDS,     MEMORY_WATCH_COMMANDS, MOD_COMMANDS,
        MOVIE_COMMANDS,       OVERLAY_COMMANDS,    PAD_COMMANDS,          PROFILING_COMMANDS,
        RENDER_PASS_COMMANDS, RENDERER_COMMANDS,   SAVE_STATE_COMMANDS,   SCREENSHOT_COMMANDS,
        SERIAL_COMMANDS,      THREAD_COMMANDS,     VIDEO_COMMANDS,        WIDESCREEN_COMMANDS};
    return FAMILIES;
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

static void add_fields(Reply& reply, const StateView& device) {
    Reply fields;
    for (const SnapshotField& field : device.fields) {
        const char* name = field.name.c_str();
        if (field.count == 1) {
            fields.add({{name, device.number(field)}});
        } else if (field.bytes == 1) {
            fields.add({{name, hex_text(device.bytes.data() + field.offset, field.count)}});
        } else {
            std::vector<int64_t> items(field.count);
            for (size_t i = 0; i < items.size(); i++) {
                items[i] = device.number(field, i);
            }
            fields.add({{name, numbers(items.data(), items.size())}});
        }
    }
    const std::string members = fields.as_object();
    reply.add({{"fields", json(members)}});
}

void run_debug_command(const Command& command, const char* request, Reply& reply) {
    ASSERT_DOOR(request && on_emulation_thread());
    command.run(request, reply);
    if (command.device && json_get_int(request, "fields", 0)) {
        add_fields(reply, view_device(command.device));
    }
}
