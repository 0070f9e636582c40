// The ring of interrupt, DMA and scheduling events.
#include "debug/event_ring.h"

#include "debug/commands/command.h"

namespace {

void handle_event_ring_dump(const char* request, Reply& reply) {
    const std::string path = json_get_str(request, "path", 255).value_or("event_ring.json");
    const int entries = event_ring_dump_file(path.c_str());
    if (entries < 0) {
        return reply.fail("event_ring file open failed");
    }
    reply.add({{"file", path}, {"entries", entries}});
}

void handle_event_ring_tail(const char* request, Reply& reply) {
    const int count = json_get_count(request, "n", 64, 1, 4000);
    reply.add({{"ring", json(text_from(size_t(count) * 256 + 512, [count](char* text, int size) {
                    event_ring_dump_json(text, size, count);
                }))}});
}

void handle_event_ring_clear(const char*, Reply& reply) {
    event_ring_clear();
    reply.add({{"cleared", true}});
}

constexpr Command ROWS[] = {
    {"event_ring_dump", "path:file", handle_event_ring_dump},
    {"event_ring_tail", "n", handle_event_ring_tail},
    {"event_ring_clear", "", handle_event_ring_clear},
};

}  // namespace

const CommandFamily EVENT_COMMANDS = ROWS;
