#include "debug/event_ring.h"

#include "codegen/overlay_diagnostics.h"
#include "core/code/ram_dispatch.h"
#include "core/memory/memory_bus.h"
#include "core/time/cycles.h"
#include "debug/hooks.h"
#include "debug/report_file.h"
#include "guest/dispatch_state.h"
#include "support/json_text.h"
#include "support/large_pages.h"
#include "support/record_ring.h"

namespace {

// Who ran guest code at that moment.
enum : uint8_t { MODE_STATIC = 1, MODE_NATIVE_OVERLAY, MODE_INTERPRETER };

struct Event {
    uint64_t cycle;
    uint32_t store_pc, function, overlay;
    uint32_t i_stat, i_mask;
    uint32_t value;
    uint16_t kind;
    uint8_t mode, detail;
};

alignas(LARGE_PAGE) RecordRing<Event, 65536> s_ring;

const char* kind_name(uint32_t kind) {
    static constexpr const char* NAMES[] = {
        "NONE",     "IRQ_DELIVER", "IRQ_GATE",  "ISTAT_RAISE", "ISTAT_CHANGE", "DMA_KICK",
        "DMA_DONE", "MODE",        "DMA_SCHED", "ENQ",         "DEQ"};
    return NAMES[kind < std::size(NAMES) ? kind : 0];
}

const char* mode_name(uint32_t mode) {
    static constexpr const char* NAMES[] = {"UNKNOWN", "STATIC", "NATIVE_OVERLAY", "INTERP"};
    return NAMES[mode < std::size(NAMES) ? mode : 0];
}

template <typename Text>
void write_event(Text& text, uint64_t index) {
    const Event& event = s_ring[index];
    text.format(
        "{\"seq\":%llu,\"cycle\":%llu,\"kind\":\"%s\",\"mode\":\"%s\",\"pc\":\"0x%08X\","
        "\"func\":\"0x%08X\",\"ovl\":\"0x%08X\",\"istat\":\"0x%08X\",\"imask\":\"0x%08X\","
        "\"detail\":%u,\"aux\":\"0x%08X\"}",
        static_cast<unsigned long long>(index), static_cast<unsigned long long>(event.cycle),
        kind_name(event.kind), mode_name(event.mode), event.store_pc, event.function, event.overlay,
        event.i_stat, event.i_mask, event.detail, event.value);
}

}  // namespace

void event_ring_record_aux(int kind, int detail, uint32_t value) {
    const uint32_t overlay = overlay_loader_get_inprogress();
    s_ring.add({.cycle = psx_get_cycle_count(),
                .store_pc = g_debug_last_store_pc,
                .function = g_debug_current_func_addr,
                .overlay = overlay,
                .i_stat = i_stat,
                .i_mask = i_mask,
                .value = value,
                .kind = uint16_t(kind),
                .mode = overlay                 ? MODE_NATIVE_OVERLAY
                        : g_dirty_interp_active ? MODE_INTERPRETER
                                                : MODE_STATIC,
                .detail = uint8_t(detail)});
}

void event_ring_install() {
    keep_in_large_pages(s_ring);
}

uint64_t event_ring_total() {
    return s_ring.total();
}

void event_ring_clear() {
    s_ring.clear();
}

int event_ring_dump_file(const char* path) {
    ReportFile file(path ? path : "event_ring.json");
    file.text("[");
    for (uint64_t i = s_ring.oldest(); i < s_ring.total(); i++) {
        file.text(i == s_ring.oldest() ? "" : ",\n");
        write_event(file, i);
    }
    file.text("]\n");
    return file.save() ? int(s_ring.total() - s_ring.oldest()) : -1;
}

int event_ring_dump_json(char* text, int size, int count) {
    constexpr int DEFAULT_COUNT = 256;
    constexpr size_t ROOM_FOR_ONE = 600;
    JsonBuffer json(text, size_t(size));
    json.format("{\"total\":%llu,\"events\":[", static_cast<unsigned long long>(s_ring.total()));
    const uint64_t first = s_ring.newest_from(uint64_t(count > 0 ? count : DEFAULT_COUNT));
    for (uint64_t i = first; i < s_ring.total() && size_t(size) - json.length() >= ROOM_FOR_ONE;
         i++) {
        json.text(i == first ? "" : ",");
        write_event(json, i);
    }
    json.text("]}");
    return int(json.length());
}
