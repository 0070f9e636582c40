#include "frontend/picture/internal_resolution.h"

#include <gtest/gtest.h>

TEST(InternalResolution, ReadsNamesAndLines) {
    struct Case {
        const char* text;
        int code;  // a number of lines, -100 - factor, or a RESOLUTION_ constant; 0: refused
    };
    for (const Case& c : {Case{"1x", -101},
                          {"32X", -132},
                          {"33x", 0},
                          {"Native", RESOLUTION_NATIVE},
                          {"4K", 2160},
                          {"auto", RESOLUTION_AUTO},
                          {"Display", RESOLUTION_DISPLAY},
                          {"960", 960},
                          {"8640", 8640},
                          {"8641", 0},
                          {"99999999999", 0},
                          {"1", 0},
                          {"720 ", 0},
                          {"-2", 0},
                          {"", 0}}) {
        int code = 0;
        EXPECT_EQ(psx_ir_parse(c.text, &code), c.code != 0) << c.text;
        EXPECT_EQ(code, c.code) << c.text;
    }
}

TEST(InternalResolution, ReadsSupersampleFactors) {
    struct Case {
        const char* text;
        int milli;  // 0: refused
    };
    for (const Case& c : {Case{"1.5", 1500},
                          {"2x", 2000},
                          {"2.", 2000},
                          {"1.2345", 1234},
                          {"4.0X", 4000},
                          {"4.001", 0},
                          {"0.5", 0},
                          {".5", 0},
                          {"2xx", 0},
                          {"99999999999", 0},
                          {"", 0}}) {
        EXPECT_EQ(psx_ss_parse_milli(c.text), c.milli) << c.text;
    }
}

TEST(InternalResolution, FindsTheFactorForTheDisplay) {
    constexpr int opengl = 32, vulkan = 4;
    struct Case {
        int code, display_lines, max_scale, supersample_milli, max_lines;
        int scale;
    };
    for (const Case& c : {Case{1080, 0, opengl, 1000, 0, 5},
                          {1080, 0, opengl, 2000, 0, 9},
                          {1080, 0, vulkan, 2000, 0, 4},
                          {-132, 0, opengl, 2000, 0, 32},
                          {-132, 0, vulkan, 1000, 0, 4},
                          {RESOLUTION_NATIVE, 2160, opengl, 4000, 0, 1},
                          {RESOLUTION_DISPLAY, 2160, opengl, 1000, 0, 9},
                          {RESOLUTION_DISPLAY, 2160, opengl, 2000, 1440, 6},
                          {RESOLUTION_AUTO, 0, opengl, 1000, 0, 1}}) {
        EXPECT_EQ(psx_resolve_internal_scale_ss_cap(c.code, 240, c.display_lines, c.max_scale,
                                                    c.supersample_milli, c.max_lines),
                  c.scale)
            << c.code << " on " << c.display_lines;
    }
}
