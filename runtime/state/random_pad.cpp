#include "state/random_pad.h"

#include <iterator>

namespace {

constexpr uint16_t kStart = 0x0008;
constexpr uint16_t kButtons[] = {0x0010, 0x0040, 0x0080, 0x0020,  // up, down, left, right
                                 0x1000, 0x2000, 0x4000, 0x8000,  // triangle, circle, cross, square
                                 0x0400, 0x0800, 0x0100, 0x0200};  // L1, R1, L2, R2

// Xorshift, which must not fall to 0.
uint32_t step(uint32_t x) {
    x ^= x << 13;
    x ^= x >> 17;
    return x == x << 5 ? 0xA5A5A5A5 : x ^ x << 5;
}

}  // namespace

uint16_t RandomPad::next_buttons() {
    uint32_t random = step(seed_);
    if (random % 100 >= percent_) {
        seed_ = step(random);
        hold_frames_ = seed_ % 3;
        return 0xFFFF;
    }
    uint16_t pressed = 0;
    random = step(random);
    for (uint32_t presses = random % 3 + 1; presses > 0; presses--) {
        random = step(random);
        pressed |= kButtons[random % std::size(kButtons)];
    }
    random = step(random);
    pressed |= random % 100 < 8 ? kStart : 0;
    seed_ = step(random);
    hold_frames_ = seed_ % 3 + 1;
    return uint16_t(~pressed);
}

uint16_t RandomPad::buttons(uint32_t frame) {
    if (frame == frame_) {
        return held_;
    }
    frame_ = frame;
    if (hold_frames_ > 0) {
        hold_frames_--;
        return held_;
    }
    const uint16_t before = held_;
    held_ = next_buttons();
    changes_ += held_ != before;
    return held_;
}
