#include "debug/launch_timing.h"

#include <iterator>
#include <mutex>
#include <string_view>

#include "support/c_results.h"
#include "support/host_clock.h"
#include "support/record_ring.h"

namespace TessaruneV4 {

namespace {

struct {
    std::mutex mutex;
    uint64_t scopes;
    RecordRing<HostLaunchTimingRecord, 256> ring;
} s;

thread_local uint64_t t_current_scope;

// Returns whether something was cut off.
template <size_t Size>
bool copy_label(char (&label)[Size], const char* text) {
    const std::string_view whole = text ? text : "";
    copy_text(label, whole);
    return whole.size() >= Size;
}

}  // namespace

const char* host_launch_timing_stage_name(HostLaunchStage stage) {
    static constexpr const char* NAMES[] = {
        "provider_commit",   "runtime_commit",    "commit",           "disc_hash",
        "prepare_resources", "media_provider",    "resolve",          "overlay_verify",
        "derived_disc",      "save_state",        "build_disc_index", "overlay_worker",
        "overlay_join",      "plugin_activation", "plugin_callback",  "provider_netplay_commit"};
    return size_t(stage) < std::size(NAMES) ? NAMES[size_t(stage)] : "unknown";
}

void HostLaunchTimingRecord::list_fields(uint64_t, JsonObject& to) const {
    to.add({{"seq", sequence},
            {"scope_id", scope},
            {"parent_id", enclosing},
            {"stage", host_launch_timing_stage_name(stage)},
            MEMBERS(start_us, duration_us, ok, package, feature),
            {"labels_truncated", labels_cut}});
}

HostLaunchTimingScope::HostLaunchTimingScope(HostLaunchStage stage, const char* package,
                                             const char* feature)
    : record_{} {
    const bool package_cut = copy_label(record_.package, package);
    const bool feature_cut = copy_label(record_.feature, feature);
    record_.labels_cut = package_cut || feature_cut;
    record_.stage = stage;
    record_.enclosing = t_current_scope;
    {
        const std::lock_guard lock(s.mutex);
        record_.scope = ++s.scopes;
    }
    t_current_scope = record_.scope;
    record_.start_us = psx_host_mono_us();
}

HostLaunchTimingScope::~HostLaunchTimingScope() {
    record_.duration_us = psx_host_mono_us() - record_.start_us;
    t_current_scope = record_.enclosing;
    const std::lock_guard lock(s.mutex);
    record_.sequence = s.ring.total() + 1;
    s.ring.add(record_);
}

size_t host_launch_timing_snapshot(HostLaunchTimingRecord* records, size_t max, uint64_t* total,
                                   uint64_t* overwritten) {
    const std::lock_guard lock(s.mutex);
    set_result(total, s.ring.total());
    set_result(overwritten, s.ring.oldest());
    return s.ring.copy_newest(records, max);
}

}  // namespace TessaruneV4
