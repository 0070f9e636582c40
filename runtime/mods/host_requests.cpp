#include "mods/host_requests.h"

#include "mods/mod_changes.h"
#include "mods/plugin_api.h"

namespace {

struct Appliers {
    void (*apply)();
    int (*apply_resolution)();
};
Appliers s;

}  // namespace

void psx_host_enh_requests(PsxHostEnhRequests* requests) {
    if (requests) {
        *requests = g_mod_changes.host;
    }
}

void psx_host_enh_request_crt(int screen_kind, int scanlines, int strength) {
    g_mod_changes.host.crt_requested = 1;
    g_mod_changes.host.screen_kind = screen_kind;
    g_mod_changes.host.scanlines = scanlines;
    g_mod_changes.host.strength = strength;
}

void psx_host_enh_request_image(int smoothing, int texture_filter, int fmv_filter) {
    g_mod_changes.host.image_requested = 1;
    g_mod_changes.host.smoothing = smoothing;
    g_mod_changes.host.texture_filter = texture_filter;
    g_mod_changes.host.fmv_filter = fmv_filter;
}

void psx_host_enh_request_audio() {
    g_mod_changes.host.audio_requested = 1;
}

void psx_host_enh_request_rewind(int depth, int interval) {
    g_mod_changes.host.rewind_requested = 1;
    g_mod_changes.host.rewind_depth = depth;
    g_mod_changes.host.rewind_interval = interval;
}

void psx_host_enh_request_resolution(int code) {
    g_mod_changes.host.resolution_requested = 1;
    g_mod_changes.host.resolution = code;
}

void psx_host_enh_set_live_applier(void (*apply)()) {
    s.apply = apply;
}
void psx_host_enh_set_resolution_applier(int (*apply)()) {
    s.apply_resolution = apply;
}

int psx_host_enh_apply_live() {
    if (s.apply) {
        s.apply();
    }
    return s.apply != nullptr;
}
int psx_host_enh_apply_resolution_live() {
    return s.apply_resolution && s.apply_resolution();
}

int psx_mod_set_internal_resolution(uint32_t lines) {
    constexpr uint32_t LOWEST = 120, HIGHEST = 8192;
    if (lines != 0 && (lines < LOWEST || lines > HIGHEST)) {
        return 0;
    }
    g_mod_changes.internal_resolution_lines = lines;
    return 1;
}
int psx_mod_internal_resolution_request() {
    return int(g_mod_changes.internal_resolution_lines);
}
