#include "debug/run_report.h"

#include <algorithm>
#include <chrono>
#include <ctime>

#include "app/build_identity.h"
#include "codegen/background_compile.h"
#include "codegen/overlay_diagnostics.h"
#include "codegen/overlay_loader.h"
#include "core/code/boundary_probe.h"
#include "core/code/function_records.h"
#include "core/code/run_records.h"
#include "core/code/segment_misses.h"
#include "core/memory/memory_bus.h"
#include "core/time/frame_count.h"
#include "debug/guest_peeks.h"
#include "debug/hooks.h"
#include "debug/probes.h"
#include "debug/report_file.h"
#include "frontend/frame_records.h"
#include "guest/dispatch_state.h"
#include "netplay/netplay.h"

// Tools compare reports as text, so members, their order and their layout stay as they are.

namespace {

constexpr char REPORT_PATH[] = "psx_last_run_report.json";

const char* s_exit_origin = "unknown";

using ULL = unsigned long long;

// A text in one line, cut where its escaped form would need `Size` characters.
template <size_t Size>
class OneLine {
  public:
    enum Controls { DROPPED, BLANKS };

    OneLine(const char* text, Controls controls) {
        size_t escaped = 0, length = 0;
        for (; text && *text; text++) {
            const char c = uint8_t(*text) >= 0x20 ? *text : controls == BLANKS ? ' ' : '\0';
            escaped += c == '\0' ? 0 : c == '"' || c == '\\' ? 2 : 1;
            if (escaped >= Size) {
                break;
            }
            if (c) {
                text_[length++] = c;
            }
        }
        text_[length] = '\0';
    }
    const char* text() const { return text_; }
    bool empty() const { return text_[0] == '\0'; }

  private:
    char text_[Size];
};

// The calendar of the C library takes a lock, which a signal handler must not wait for.
void write_time(ReportFile& file) {
    using namespace std::chrono;
    const auto now = sys_seconds(seconds(std::time(nullptr)));
    const auto day = floor<days>(now);
    const year_month_day date(day);
    const hh_mm_ss time(now - day);
    file.format("  \"timestamp\": \"%04d-%02u-%02uT%02d:%02d:%02dZ\",\n", int(date.year()),
                unsigned(date.month()), unsigned(date.day()), int(time.hours().count()),
                int(time.minutes().count()), int(time.seconds().count()));
}

// ---- Members, in their order ----

void write_ending(ReportFile& file, const char* reason) {
    const OneLine<384> cause(reason, OneLine<384>::DROPPED);
    const char* degraded = autocompile_degraded_reason();
    file.format(
        "{\n  \"reason\": \"%s\",\n  \"exit_origin\": \"%s\",\n  \"autocompile_degraded\": %d,\n"
        "  \"autocompile_degraded_reason\": \"%s\",\n  \"build\": \"%s\",\n",
        cause.empty() ? "(unknown)" : cause.text(), s_exit_origin, degraded != nullptr,
        OneLine<640>(degraded, OneLine<640>::BLANKS).text(), BUILD_REVISION);
    write_time(file);
}

void write_position(ReportFile& file) {
    const char* unsupported = g_dirty_ram_last_unsupported_reason;
    file.format(
        "  \"frame\": %llu,\n  \"dispatch_depth\": %d,\n  \"last_func_addr\": \"0x%08X\",\n"
        "  \"last_store_pc\": \"0x%08X\",\n  \"interp_unsupported\": {\n"
        "    \"midblock_count\": %llu,\n    \"pc\": \"0x%08X\",\n    \"insn\": \"0x%08X\",\n"
        "    \"reason\": \"%s\",\n    \"block_entry\": \"0x%08X\",\n    \"entry_ra\": \"0x%08X\",\n"
        "    \"entry_sp\": \"0x%08X\",\n    \"insns_into_block\": %u\n  },\n",
        ULL(s_frame_count), g_psx_dispatch_depth, g_debug_current_func_addr, g_debug_last_store_pc,
        ULL(g_dirty_ram_unsupported_midblock), g_dirty_ram_last_unsupported_pc,
        g_dirty_ram_last_unsupported_insn, unsupported ? unsupported : "(none)",
        g_dirty_ram_last_unsupported_entry, g_dirty_ram_last_unsupported_entry_ra,
        g_dirty_ram_last_unsupported_entry_sp, g_dirty_ram_last_unsupported_insns);
}

void write_cpu(ReportFile& file) {
    const CPUState* cpu = debug_cpu_ptr;
    if (!cpu) {
        file.text("  \"cpu\": null,\n");
        return;
    }
    const uint32_t sr = cpu->cop0[COP0_SR];
    file.format(
        "  \"cpu\": {\n    \"pc\": \"0x%08X\",\n    \"hi\": \"0x%08X\",\n    \"lo\": \"0x%08X\",\n"
        "    \"sr\": \"0x%08X\",\n    \"cause\": \"0x%08X\",\n    \"epc\": \"0x%08X\",\n"
        "    \"iec\": %u,\n    \"im2\": %u,\n    \"gpr\": [",
        cpu->pc, cpu->hi, cpu->lo, sr, cpu->cop0[COP0_CAUSE], cpu->cop0[COP0_EPC], sr & 1,
        sr >> 10 & 1);
    write_registers(file, cpu);
    file.text("]\n  },\n");
}

void write_memory(ReportFile& file) {
    const uint8_t* scratchpad = memory_get_scratchpad_ptr();
    const uint32_t bytes = scratchpad ? PSX_SCRATCHPAD_BYTES : 0;
    file.text("  \"ram_peeks\": {");
    write_memory_peeks(file, debug_cpu_ptr);
    file.format(",\"scratchpad\":{\"addr\":\"0x1F800000\",\"len\":%u,\"hex\":\"", bytes);
    file.hex(scratchpad, bytes);
    file.text("\"}},\n");
}

void write_overlay_loader(ReportFile& file) {
    PsxOverlayStatus status;
    PsxOverlayCounters counters;
    overlay_loader_get_status(&status);
    overlay_loader_get_counters(&counters);
    const int frozen = overlay_loader_load_frozen();
    const int resimulating = psx_netplay_is_resimulating();
    file.format(
        "  \"overlay_loader\": {\n    \"inprogress\": \"0x%08X\",\n    \"load_freeze\": %d,\n"
        "    \"resimulating\": %d,\n    \"loads_allowed\": %d,\n    \"active\": %d,\n"
        "    \"valid_count\": %d,\n    \"registered\": %d,\n    \"regions_checked\": %d,\n"
        "    \"last_crc\": \"0x%08X\",\n    \"last_file_found\": %d,\n    \"loads\": %u,\n"
        "    \"invalidations\": %u,\n    \"revalidations\": %u,\n    \"stale_blocked\": %llu,\n"
        "    \"disp_native\": %llu,\n    \"disp_interp\": %llu\n  },\n",
        overlay_loader_get_inprogress(), frozen, resimulating, !frozen && !resimulating,
        status.active, status.regions, overlay_loader_registered_count(), status.regions_checked,
        status.last_crc, status.last_file_found, counters.loads, counters.invalidations,
        counters.revalidations, ULL(counters.stale_blocked), ULL(counters.native_dispatches),
        ULL(counters.interpreter_fallbacks));
}

// Tools expect these members; nothing records calls and dispatches for them.
void write_recent_functions(ReportFile& file) {
    file.text(
        "  \"recursion_func\": \"0x00000000\",\n  \"recent_fn\": {\n    \"total\": 0,\n"
        "    \"count\": 0,\n    \"addrs\": []\n  },\n");
}
void write_dispatches(ReportFile& file) {
    file.text(
        "  \"dispatch_tail\": {\n    \"total\": 0,\n    \"count\": 0,\n    \"addrs\": []\n  },\n");
}

void write_unknown_dispatches(ReportFile& file) {
    constexpr uint64_t MOST = 50;
    const UnknownDispatchRing& log = crash_trace_unknown_get();
    const uint64_t first = log.newest_from(MOST);
    file.format(
        "  \"unknown_dispatch_tail\": {\n    \"total\": %llu,\n    \"count\": %d,\n"
        "    \"entries\": [",
        ULL(log.total()), int(log.total() - first));
    for (uint64_t i = first; i < log.total(); i++) {
        const UnknownDispatch& entry = log[i];
        file.text(i == first ? "" : ",");
        file.format(
            "{\"seq\":%llu,\"addr\":\"0x%08X\",\"phys\":\"0x%08X\",\"ra\":\"0x%08X\","
            "\"a0\":\"0x%08X\",\"a1\":\"0x%08X\",\"frame\":%u}",
            ULL(i), entry.address, entry.physical, entry.ra, entry.a0, entry.a1, entry.frame);
    }
    file.text("]\n  },\n");
}

void write_segment_misses(ReportFile& file) {
    constexpr uint32_t MOST = 50;
    uint32_t targets[MOST], homes[MOST], kinds[MOST];
    uint64_t counts[MOST];
    const uint32_t listed = psx_segment_miss_summary(targets, homes, counts, kinds, MOST);
    file.format(
        "  \"segment_misses\": {\n    \"total\": %llu,\n    \"unique\": %u,\n    \"top\": [",
        ULL(psx_segment_miss_get().total()), psx_segment_miss_unique());
    for (uint32_t i = 0; i < listed; i++) {
        file.text(i == 0 ? "" : ",");
        file.format("{\"pc\":\"0x%08X\",\"home\":\"0x%08X\",\"count\":%llu,\"kind\":\"%s\"}",
                    targets[i], homes[i], ULL(counts[i]), psx_segment_miss_kind_name(kinds[i]));
    }
    file.text("]\n  },\n");
}

void write_interpreted_run(ReportFile& file) {
    const DirtyRamBlock& block = g_dirty_ram_block_log;
    const bool any = g_dirty_ram_block_log_seq != 0;
    file.format(
        "  \"dirty_block_tail\": {\n    \"total\": %llu,\n    \"count\": %d,\n    \"entries\": [",
        ULL(g_dirty_ram_block_log_seq), any);
    if (any) {
        file.format(
            "{\"seq\":%llu,\"target\":\"0x%08X\",\"ra\":\"0x%08X\",\"a0\":\"0x%08X\","
            "\"a1\":\"0x%08X\",\"frame\":%u}",
            ULL(block.sequence), block.target, block.ra, block.a[0], block.a[1], block.frame);
    }
    file.text("]\n  }\n}\n");
}

// What other subsystems print themselves. A text that does not fit is left out with its name.
struct Embedded {
    const char* name;  // null: the text brings its own members
    int (*write)(char* text, size_t size);
};

void write_embedded(ReportFile& file) {
    static constexpr Embedded TEXTS[] = {{nullptr, dirty_ram_re954_json},
                                         {"stack_profile", stack_profile_json},
                                         {"xprobe", dirty_ram_xprobe_json}};
    static char text[1 << 20];
    for (const Embedded& embedded : TEXTS) {
        const int length = embedded.write(text, sizeof text);
        if (length <= 0 || size_t(length) >= sizeof text) {
            continue;
        }
        if (embedded.name) {
            file.format("  \"%s\": ", embedded.name);
        }
        file.text({text, size_t(length)});
        file.text(embedded.name ? ",\n" : "");
    }
}

// Another profile that tools expect and nothing records.
void write_call_entries(ReportFile& file) {
    file.text(
        "  \"ce_profile\": {\"cur_frame\":4294967295,\"cur_entries\":0,\"cur_max_kb\":0,"
        "\"trip\":{\"frame\":0,\"kb\":0,\"base\":\"0x0\",\"dealloc\":\"0x0\",\"sp\":\"0x0\"},"
        "\"frames\":[]},\n");
}

}  // namespace

void write_run_report(const char* reason, ReportFrom from) {
    ReportFile file(REPORT_PATH);
    write_ending(file, reason);
    write_position(file);
    write_cpu(file);
    write_memory(file);
    write_overlay_loader(file);
    write_recent_functions(file);
    if (from == ReportFrom::PROGRAM) {
        write_embedded(file);
    }
    write_call_entries(file);
    write_dispatches(file);
    write_unknown_dispatches(file);
    write_segment_misses(file);
    write_interpreted_run(file);
    file.save();
}

void psx_crash_trace_dump(const char* reason) {
    write_run_report(reason, ReportFrom::PROGRAM);
}

const char* psx_crash_trace_set_exit_origin(const char* origin) {
    if (origin) {
        s_exit_origin = origin;
    }
    return origin;
}
