// A thread that draws beside the emulation. The emulation thread records calls with their arguments
// into a ring; the render thread owns the graphics context and makes them in that order. Whoever
// needs the context himself borrows it for a while: everything recorded is then done. Emulation
// thread only, unless noted.
#pragma once

#include <cstdint>
#include <new>
#include <tuple>
#include <type_traits>

// The thread begins to work on a frame, or goes on; has nothing to do for now; has ended a frame.
enum class RenderThreadPhase { WORKS, RESTS, FRAME_ENDS };

struct RenderThreadConfig {
    uint64_t ring_bytes = 4 << 20;   // a power of two; twice the largest record at least
    int max_frames_ahead = 1;        // of the thread, before the emulation waits for it
    void (*own_context)(bool take);  // called on the thread that takes the context or gives it up
    // Render thread: called when the time has come that it asked for. Returns when to call it
    // again; 0: not before rt_tick_at(). May be null.
    uint64_t (*tick)(uint64_t now_ns) = nullptr;
    void (*follow)(RenderThreadPhase phase) = nullptr;  // render thread; may be null
};

bool rt_start(const RenderThreadConfig& config);
void rt_stop();  // everything recorded is done; the caller has the context
bool rt_running();
bool rt_on_render_thread();  // any thread

void rt_frame_end();  // waits while the thread is too far behind
void rt_drain();      // until everything recorded is done

// ---- For the render thread ----

uint64_t rt_now_ns();          // any thread; the clock of all times here
void rt_tick_at(uint64_t ns);  // at the latest
int rt_frames_ahead();         // whole frames that wait behind the one that it draws
// How often the emulation has waited for it, and for how long.
uint64_t rt_backpressure_events();
uint64_t rt_backpressure_ns();
uint64_t rt_render_idle_ns();  // how long it had nothing to do

void rt_leave_out_picture();      // because too many frames wait
uint64_t rt_pictures_left_out();  // since the program started; any thread

// Takes the context over. Until it is given back nothing may be recorded. `reason` is a literal.
void rt_acquire(const char* reason);
void rt_release();
bool rt_held();

struct RenderThreadStats {
    uint64_t records, bytes;
    uint64_t frames_produced, frames_consumed;
    uint64_t acquires, releases;
    uint64_t oversize;  // records that were refused
    uint64_t frame_limit_waits, ring_full_waits;
    uint64_t frame_limit_wait_ns, ring_full_wait_ns, acquire_wait_ns;
    uint64_t busy_ns, idle_ns;
    uint64_t high_water;  // most bytes in flight
    int32_t max_frames_ahead, running, held;
};
RenderThreadStats rt_get_stats();  // any thread

// The last times that the context was borrowed, newest first. Returns how many were written.
struct RenderThreadAcquireEvent {
    uint64_t frame, wait_ns;
    const char* reason;
};
int rt_acquire_events(RenderThreadAcquireEvent* events, int most);

// ---- Recording ----

using RenderCall = void (*)(const void* payload);

// Room for what the call gets, aligned to 16 bytes; to be filled and committed. Waits for room.
// Null when it is more than half of the ring.
void* rt_cmd_begin(RenderCall call, uint64_t payload_bytes);
void rt_cmd_commit();

// Records function(arguments...). The arguments are copied; what they point to must live on.
template <auto function, typename... Args>
void rt_record(const Args&... args) {
    using Packed = std::tuple<Args...>;
    static_assert((std::is_trivially_destructible_v<Args> && ...));
    void* payload = rt_cmd_begin(
        [](const void* packed) { std::apply(function, *static_cast<const Packed*>(packed)); },
        sizeof(Packed));
    new (payload) Packed(args...);
    rt_cmd_commit();
}
