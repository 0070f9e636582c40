#include "settings/resolution_words.h"

#include <strings.h>

// clang-format off
#define TIMES(n) {#n "x", #n "x", -100 - n}
const ResolutionPreset k_psx_ir_presets[RESOLUTION_PRESETS] = {
    {"1x", "1x (Native)", -101}, TIMES(2), TIMES(3), TIMES(4), TIMES(5), TIMES(6), TIMES(7),
    TIMES(8), TIMES(9), TIMES(10), TIMES(11), TIMES(12), TIMES(13), TIMES(14), TIMES(15),
    TIMES(16), TIMES(17), TIMES(18), TIMES(19), TIMES(20), TIMES(21), TIMES(22), TIMES(23),
    TIMES(24), TIMES(25), TIMES(26), TIMES(27), TIMES(28), TIMES(29), TIMES(30), TIMES(31),
    TIMES(32),
    {"native", "Native", RESOLUTION_NATIVE},
    {"720p", "720p", 720},
    {"1080p", "1080p", 1080},
    {"1440p", "1440p", 1440},
    {"4k", "4K", 2160},
    {"5k", "5K", 2880},
    {"8k", "8K", 4320},
    {"display", "Match display", RESOLUTION_DISPLAY},
    {"auto", "Auto", RESOLUTION_AUTO},
};
#undef TIMES
// clang-format on

bool psx_ir_parse(const char* text, int* code) {
    for (const ResolutionPreset& preset : k_psx_ir_presets) {
        if (strcasecmp(text, preset.name) == 0) {
            *code = preset.code;
            return true;
        }
    }
    int lines = 0;
    for (; *text >= '0' && *text <= '9' && lines <= 8640; ++text) {
        lines = lines * 10 + (*text - '0');
    }
    if (*text || lines < 2 || lines > 8640) {
        return false;
    }
    *code = lines;
    return true;
}

const char* psx_ir_label_for(int code) {
    for (const ResolutionPreset& preset : k_psx_ir_presets) {
        if (preset.code == code) {
            return preset.label;
        }
    }
    return nullptr;
}

int psx_ss_parse_milli(const char* text) {
    auto digit = [&] { return *text >= '0' && *text <= '9'; };
    if (!digit()) {
        return 0;
    }
    int milli = 0;
    for (; digit(); ++text) {
        milli = milli * 10 + (*text - '0') * 1000;
        if (milli > 100000) {
            return 0;
        }
    }
    if (*text == '.') {
        ++text;
        for (int weight = 100; digit(); ++text, weight /= 10) {
            milli += (*text - '0') * weight;
        }
    }
    if (*text == 'x' || *text == 'X') {
        ++text;
    }
    return *text || milli < 1000 || milli > 4000 ? 0 : milli;
}
