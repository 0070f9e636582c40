#include "mods/host_requests.h"

#include "mods/plugin_api.h"

namespace {

struct Requests {
    PsxHostEnhRequests now;
    uint32_t lines;
    void (*apply)();
    int (*apply_resolution)();
};
Requests s;

}  // namespace

void psx_host_enh_reset() {
    s.now = {};
}

void psx_host_enh_requests(PsxHostEnhRequests* requests) {
    if (requests) {
        *requests = s.now;
    }
}

void psx_host_enh_request_crt(int screen_kind, int scanlines, int strength) {
    s.now.crt_requested = 1;
    s.now.screen_kind = screen_kind;
    s.now.scanlines = scanlines;
    s.now.strength = strength;
}

void psx_host_enh_request_image(int smoothing, int texture_filter, int fmv_filter) {
    s.now.image_requested = 1;
    s.now.smoothing = smoothing;
    s.now.texture_filter = texture_filter;
    s.now.fmv_filter = fmv_filter;
}

void psx_host_enh_request_audio() {
    s.now.audio_requested = 1;
}

void psx_host_enh_request_rewind(int depth, int interval) {
    s.now.rewind_requested = 1;
    s.now.rewind_depth = depth;
    s.now.rewind_interval = interval;
}

void psx_host_enh_request_resolution(int code) {
    s.now.resolution_requested = 1;
    s.now.resolution = code;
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
    constexpr uint32_t lowest = 120, highest = 8192;
    if (lines != 0 && (lines < lowest || lines > highest)) {
        return 0;
    }
    s.lines = lines;
    return 1;
}
int psx_mod_internal_resolution_request() {
    return int(s.lines);
}
void psx_mod_internal_resolution_reset() {
    s.lines = 0;
}
