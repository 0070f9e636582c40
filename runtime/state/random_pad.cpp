#include "state/random_pad.h"

#include <iterator>

#include "input/console_pads.h"

namespace {

constexpr uint16_t BUTTONS[] = {BUTTON_UP,       BUTTON_DOWN,   BUTTON_LEFT,  BUTTON_RIGHT,
                                BUTTON_TRIANGLE, BUTTON_CIRCLE, BUTTON_CROSS, BUTTON_SQUARE,
                                BUTTON_L1,       BUTTON_R1,     BUTTON_L2,    BUTTON_R2};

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
        pressed |= BUTTONS[random % std::size(BUTTONS)];
    }
    random = step(random);
    pressed |= random % 100 < 8 ? BUTTON_START : 0;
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
