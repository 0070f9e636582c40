// Work that can wait gets a share of all time, so that no picture comes late because of it. One
// thread at a time.
#pragma once

#include <algorithm>
#include <chrono>

class SpareTime {
  public:
    // Whether a piece of work may be done now. After the work, end() tells that it is over.
    bool begin() {
        const Clock::time_point now = Clock::now();
        left_ = std::min<Clock::duration>(MOST, left_ + (now - start_) / SHARE);
        start_ = now;
        return left_.count() > 0;
    }
    void end() { left_ -= Clock::now() - start_; }

  private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds MOST{8};  // in one go
    static constexpr int SHARE = 5;                      // a fifth

    Clock::time_point start_ = {};
    Clock::duration left_ = {};
};
