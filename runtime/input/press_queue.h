// Presses on their way to whoever reads them. A key or button that goes down and up again between
// two looks is still shown as pressed once it is read; two such presses are shown as two, with a
// moment of rest between them.
#pragma once

#include <algorithm>
#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>

template <size_t CODES>
class PressQueue {
  public:
    void press(size_t code) { waiting_[code] = std::min<uint8_t>(waiting_[code] + 1, MOST); }

    // Whether the code reads as pressed now. `down`: so the device says.
    bool show(size_t code, bool down) {
        const bool pressed = waiting_[code] > 0 ? !read_[code] : down;
        shown_[code] = pressed;
        return pressed;
    }

    // Somebody has read what was shown last.
    void was_read() {
        const std::bitset<CODES> begun = shown_ & ~read_;
        for (size_t code = 0; begun.any() && code < CODES; ++code) {
            waiting_[code] -= begun[code] && waiting_[code] > 0;
        }
        read_ = shown_;
    }

    // Nobody has read for long: what waits would come as a surprise.
    void forget_waiting() { waiting_ = {}; }

  private:
    static constexpr uint8_t MOST = 4;

    std::array<uint8_t, CODES> waiting_ = {};
    std::bitset<CODES> shown_, read_;
};
