// Presses pad buttons at random, the same ones for the same seed: the determinism check plays with
// it when nobody else does. One thread.
#pragma once

#include <cstdint>

class RandomPad {
  public:
    RandomPad() = default;
    RandomPad(uint32_t seed, uint32_t percent) : seed_(seed), percent_(percent) {}

    // The buttons of this frame, active low. Asked again for the same frame it answers the same.
    uint16_t buttons(uint32_t frame);

    uint32_t changes() const { return changes_; }

  private:
    uint16_t next_buttons();

    uint32_t seed_ = 0;
    uint32_t percent_ = 0;  // of decisions that press something
    uint32_t hold_frames_ = 0;
    uint32_t frame_ = UINT32_MAX;
    uint16_t held_ = 0xFFFF;
    uint32_t changes_ = 0;
};
