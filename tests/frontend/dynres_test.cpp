#include <gtest/gtest.h>

#include "frontend/picture/dynres_frame_time.h"

namespace {

// A machine on which a frame takes a fixed time and one for each pixel.
struct Machine {
    DynresController controller = DynresController({}, 1, 8, 8);
    double fixed, pixels;  // shares of a frame's period; the second at level 8
    double now = 0;

    void run(double seconds) {
        constexpr double PERIOD = 1 / 60.0;
        for (const double end = now + seconds; now < end;) {
            const double level = controller.level();
            const double busy = PERIOD * (fixed + pixels * level * level / 64);
            const double interval = std::max(PERIOD, busy);
            now += interval;
            controller.sample({PERIOD, interval, busy, false}, now);
        }
    }
};

}  // namespace

TEST(DynamicResolution, FollowsTheLoadDownAndUp) {
    Machine machine = {.fixed = 0.2, .pixels = 2};
    machine.run(20);
    const int heavy = machine.controller.level();
    EXPECT_LT(0.2 + 2.0 * heavy * heavy / 64, 0.95);
    EXPECT_GE(heavy, 4);
    machine.pixels = 0.3;
    machine.run(60);
    EXPECT_EQ(machine.controller.level(), 8);
}

TEST(DynamicResolution, LeavesThePictureAloneWhereItIsNotToBlame) {
    Machine machine = {.fixed = 1.3, .pixels = 0.01};
    machine.run(20);
    EXPECT_EQ(machine.controller.level(), 8);
    EXPECT_EQ(machine.controller.counters().undos, 1u);
}

TEST(DynamicResolution, DoesNotSwingAroundTheLimit) {
    Machine machine = {.fixed = 0.3, .pixels = 0.75};  // level 8 is just too much
    machine.run(300);
    const auto& counters = machine.controller.counters();
    EXPECT_LE(counters.downs + counters.ups, 14u);
}
