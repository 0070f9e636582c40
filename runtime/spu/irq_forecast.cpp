#include "spu/irq_forecast.h"

#include <algorithm>

#include "core/cpu/interrupts.h"
#include "spu/spu_mixer.h"
#include "spu/spu_voices.h"

namespace {

constexpr uint32_t FORESEEN_FRAMES = 256;

uint64_t s_free_until;

// Frames before capture writes to one of the eight bytes at the interrupt address.
uint32_t frames_to_capture(uint32_t irq_address) {
    const uint32_t behind = (g_spu.capture_position - irq_address) & (SPU_CAPTURE_BYTES - 1);
    return behind < 8 ? 0 : (SPU_CAPTURE_BYTES - behind + 1) / 2;
}

uint32_t quiet_frames() {
    const uint32_t irq_address = g_spu.registers[SPU_IRQ_ADDRESS] * 8u;
    if (irq_address >= g_spu.registers[SPU_REVERB_BASE] * 8u) {
        return 0;  // reverb reads in many places
    }
    uint32_t frames =
        irq_address < SPU_CAPTURE_END ? frames_to_capture(irq_address) : FORESEEN_FRAMES;
    for (uint32_t v = 0; v < SPU_VOICES && frames > 0; ++v) {
        frames = std::min(frames, spu_frames_to_irq_block(v, frames));
    }
    return frames;
}

}  // namespace

uint64_t spu_irq_free_until() {
    return s_free_until;
}

void spu_foresee_irq() {
    spu_catch_up();
    if (!spu_irq_armed() || !(g_spu.registers[SPU_CONTROL] & SPU_ENABLE)) {
        s_free_until = UINT64_MAX;  // until the guest writes to a register
    } else {
        // The sound of a frame is mixed when the frame is over.
        s_free_until = g_spu.mixed_cycle + uint64_t(quiet_frames() + 1) * PSX_SPU_SAMPLE_CYCLES;
    }
}

void spu_forget_irq_forecast() {
    s_free_until = 0;
}
