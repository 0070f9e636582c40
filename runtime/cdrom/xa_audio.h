// XA audio, the compressed sound that comes in disc sectors between the data of a movie or song:
// decoding a sector and bringing it to the rate of the SPU's CD input. No state of its own.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

struct StereoFrame {
    int16_t left;
    int16_t right;
};

// What the coding byte of a sector's subheader says; nothing for codings that no game uses.
struct XaFormat {
    bool stereo;
    int rate;  // frames per second

    static std::optional<XaFormat> of(uint8_t coding);
};

constexpr int XA_DECODED_FRAMES = 18 * 8 * 28;  // of a mono sector; a stereo one has half
constexpr int XA_OUTPUT_FRAMES = 9408;          // at most, from one sector at 44100 Hz

// The decoder's last two samples, newest first. They carry on from sector to sector.
struct XaHistory {
    int32_t left[2] = {};
    int32_t right[2] = {};  // not used by mono
};

// `data` are the 2304 bytes behind the subheader. Returns the frames written.
int decode_xa_sector(const uint8_t* data, bool stereo, XaHistory& history, StereoFrame* out);

// Linear, and for each sector afresh. Returns the frames written.
int resample_to_44100(const StereoFrame* in, int count, int rate, StereoFrame* out);

constexpr int16_t saturate_sample(int value) {
    return int16_t(std::clamp(value, -32768, 32767));
}
