// Captures that take themselves: when the interpreter had much to do in the last seconds, all that
// it has executed is copied, written by a thread, and handed to the compiler. What was captured is
// forgotten, so that the next capture shows what runs by then.
//
//   sampling -> writing -> asking the compiler -> sampling
//
// A compiler that made nothing new of the same code is asked less and less often.
#include <SDL3/SDL.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <new>
#include <optional>
#include <system_error>

#include "cdrom/cdrom_ports.h"
#include "codegen/background_compile.h"
#include "codegen/capture_store.h"
#include "codegen/overlay_capture.h"
#include "codegen/overlay_loader.h"
#include "core/code/executed_code.h"
#include "core/code/run_records.h"
#include "core/cpu/interpreter.h"
#include "core/time/frame_count.h"
#include "support/c_results.h"
#include "support/child_process.h"

namespace {

constexpr uint64_t SAMPLE_FRAMES = 120, SAMPLE_MS = 2000;
constexpr uint64_t PAUSE_FRAMES = 300, PAUSE_MS = 5000;               // between captures
constexpr uint64_t MUCH_DISPATCHED = 128, MUCH_INTERPRETED = 100000;  // in one sample
constexpr uint32_t MOST_PATIENCE = 128;
constexpr int MOST_DEFERRALS = 2;  // samples for which a disc that is being read puts a capture off

enum Gate { NONE, WRITE_JOIN, WRITE_RETRY, PROVIDER_PENDING, DISABLED, INTERVAL };

// Tries again after a failure, after a while that grows to a second.
struct Retry {
    uint32_t attempts = 0;
    uint64_t next_frame = 0;

    void failed() {
        attempts++;
        next_frame = s_frame_count + std::min(6 * attempts, 60u);
    }
};

struct {
    bool enabled = false;
    Gate gate = NONE;

    struct {
        uint64_t frame = 0, ms = 0;
        uint64_t dispatches = 0, instructions = 0;  // at that time
        uint64_t new_dispatches = 0, new_instructions = 0;
    } sample;
    int deferrals = 0;  // in a row

    // The capture that is being written, or waits for another try.
    struct {
        std::optional<CaptureSnapshot> snapshot;
        std::future<uint64_t> hash;  // valid: the thread is not joined yet
        Retry retry;
    } write;

    // What the compiler is to be asked for, and what it was asked last.
    struct {
        uint64_t hash = 0;  // 0: nothing
        Retry retry;
        uint64_t last_hash = 0;
        int last_functions = -1;  // that ran natively then
        uint32_t patience = 1;
        uint32_t requests = 0, futile = 0;
    } compile;

    uint64_t next_frame = 0, next_ms = 0;  // either lets the next capture begin
} s;

bool writing() {
    return s.write.hash.valid();
}

bool finished_writing() {
    return writing() && s.write.hash.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

void pause_captures(uint64_t factor) {
    s.next_frame = s_frame_count + factor * PAUSE_FRAMES;
    s.next_ms = SDL_GetTicks() + factor * PAUSE_MS;
}

// ---- Writing ----

bool start_writing() {
    try {
        s.write.hash = std::async(std::launch::async, [] {
            work_in_background();
            return write_and_commit_snapshot(*s.write.snapshot, "autocap");
        });
    } catch (const std::system_error&) {
        return false;
    }
    return true;
}

bool autocap_write_start() {
    try {
        s.write.snapshot = capture_snapshot_create(capture_executed_pages());
    } catch (const std::bad_alloc&) {
        return false;
    }
    s.write.retry = {};
    if (!start_writing()) {
        s.write.snapshot.reset();
        return false;
    }
    return true;
}

// ---- Asking the compiler ----

void autocap_provider_request_try() {
    auto& compile = s.compile;
    const CodeProvider* provider = code_provider_active();
    if (compile.hash == 0 || s_frame_count < compile.retry.next_frame || provider->busy()) {
        return;
    }
    const int functions = overlay_loader_registered_count();
    if (compile.hash == compile.last_hash && functions == compile.last_functions &&
        !autocompile_has_failed()) {
        compile.futile++;
        compile.patience = std::min(2 * compile.patience, MOST_PATIENCE);
        pause_captures(compile.patience);
    } else if (provider->request()) {
        compile.last_hash = compile.hash;
        compile.last_functions = functions;
        compile.patience = 1;
        compile.requests++;
    } else {
        compile.retry.failed();
        return;
    }
    compile.hash = 0;
}

void take_up_written() {
    const uint64_t hash = s.write.hash.get();
    if (hash == 0) {
        s.write.retry.failed();
        return;
    }
    s.write.snapshot.reset();
    s.compile.hash = hash;
    s.compile.retry = {};
    autocap_provider_request_try();
}

// ---- Sampling ----

void sample_pressure(uint64_t now) {
    auto& sample = s.sample;
    sample.new_dispatches = g_dirty_window_dispatches - sample.dispatches;
    sample.new_instructions = g_dirty_ram_insns_run - sample.instructions;
    sample.dispatches = g_dirty_window_dispatches;
    sample.instructions = g_dirty_ram_insns_run;
    sample.frame = s_frame_count;
    sample.ms = now;
}

void capture_under_pressure(uint64_t now) {
    if ((s.sample.new_dispatches < MUCH_DISPATCHED &&
         s.sample.new_instructions < MUCH_INTERPRETED) ||
        code_provider_active()->busy() || (s_frame_count < s.next_frame && now < s.next_ms)) {
        return;
    }
    // Half-loaded code is worth no capture. But there are games that never stop reading.
    if (cdrom_load_in_progress() && s.deferrals < MOST_DEFERRALS) {
        s.deferrals++;
        return;
    }
    s.deferrals = 0;
    pause_captures(1);
    if (autocap_write_start()) {
        executed_code_reset();
    }
}

// What there was to do, if anything.
Gate step() {
    if (finished_writing()) {
        take_up_written();
        return WRITE_JOIN;
    }
    if (s.write.snapshot) {
        if (!writing() && s_frame_count >= s.write.retry.next_frame && !start_writing()) {
            s.write.retry.failed();
        }
        return WRITE_RETRY;
    }
    if (s.compile.hash != 0) {
        autocap_provider_request_try();
        return PROVIDER_PENDING;
    }
    if (!s.enabled || !capture_is_active()) {
        return DISABLED;
    }
    const uint64_t now = SDL_GetTicks();
    if (s_frame_count - s.sample.frame < SAMPLE_FRAMES && now - s.sample.ms < SAMPLE_MS) {
        return INTERVAL;
    }
    sample_pressure(now);
    capture_under_pressure(now);
    return NONE;
}

}  // namespace

void overlay_autocapture_set_enabled(int enabled) {
    s.enabled = enabled != 0;
    [[maybe_unused]] static const int registered = std::atexit(overlay_autocapture_shutdown);
}

void overlay_autocapture_tick() {
    s.gate = step();
}

void overlay_autocapture_shutdown() {
    if (writing() && s.write.hash.get() != 0) {
        s.write.snapshot.reset();
    }
    if (s.write.snapshot && !preserve_snapshot(*s.write.snapshot)) {
        std::fputs(
            "tessarune: ERROR: periodic overlay snapshot could not be queued for shutdown retry\n",
            stderr);
    }
    s.write.snapshot.reset();
}

// ---- What reports tell ----

const char* overlay_autocapture_gate_name() {
    static constexpr const char* NAMES[] = {
        "none", "write-join", "write-retry", "provider-pending", "disabled", "interval"};
    return NAMES[s.gate];
}

void overlay_autocapture_get_status(int* enabled, uint32_t* triggers, uint64_t* pressure) {
    set_result(enabled, s.enabled);
    set_result(triggers, s.compile.requests);
    set_result(pressure, s.sample.new_dispatches);
}

void overlay_autocapture_get_futility(uint32_t* backoff, uint32_t* skips) {
    set_result(backoff, s.compile.patience);
    set_result(skips, s.compile.futile);
}

void overlay_autocapture_get_gates(int* active, int* writer, int* write_pending,
                                   int* write_attempts, int* provider_pending,
                                   int* provider_attempts) {
    set_result(active, capture_is_active());
    set_result(writer, finished_writing() ? 2 : writing());
    set_result(write_pending, s.write.snapshot.has_value());
    set_result(write_attempts, s.write.retry.attempts);
    set_result(provider_pending, s.compile.hash != 0);
    set_result(provider_attempts, s.compile.retry.attempts);
}

uint64_t overlay_autocapture_last_insns_delta() {
    return s.sample.new_instructions;
}

uint64_t overlay_autocapture_ms_since_sample() {
    const uint64_t now = SDL_GetTicks();
    return s.sample.ms == 0 ? 0 : now - std::min(now, s.sample.ms);
}
