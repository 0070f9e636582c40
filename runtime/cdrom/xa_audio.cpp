#include "cdrom/xa_audio.h"

namespace {

constexpr int kOutputRate = 44100;
constexpr int kGroups = 18;
constexpr int kGroupBytes = 128;
constexpr int kUnits = 8;
constexpr int kUnitSamples = 28;

// A unit has 28 samples of 4 bits. Each corrects what the two samples before it predict. The byte
// of parameters holds the kind of prediction and how far the corrections are shifted down.
void decode_unit(const uint8_t* group, int unit, int32_t history[2], int16_t* out) {
    static constexpr int kPrediction[4][2] = {{0, 0}, {60, 0}, {115, -52}, {98, -55}};
    const uint8_t parameters = group[4 + unit];
    const auto& [k0, k1] = kPrediction[parameters >> 4 & 3];
    const int scale = 1 << std::max(12 - (parameters & 15), 0);
    const uint8_t* packed = group + 16 + unit / 2;
    for (int i = 0; i < kUnitSamples; ++i, packed += 4) {
        const int bits = *packed >> (unit % 2 * 4) & 15;
        const int correction = (bits < 8 ? bits : bits - 16) * scale;
        const int sample =
            saturate_sample(correction + ((k0 * history[0] + k1 * history[1] + 32) >> 6));
        history[1] = history[0];
        history[0] = sample;
        out[i] = int16_t(sample);
    }
}

}  // namespace

std::optional<XaFormat> XaFormat::of(uint8_t coding) {
    const int rate_code = coding >> 2 & 3;
    const int sample_size_code = coding >> 4 & 3;  // 0: 4 bits
    if (rate_code > 1 || sample_size_code != 0) {
        return std::nullopt;
    }
    return XaFormat{(coding & 1) != 0, rate_code == 0 ? 37800 : 18900};
}

int decode_xa_sector(const uint8_t* data, bool stereo, XaHistory& history, StereoFrame* out) {
    StereoFrame* const begin = out;
    for (const uint8_t* group = data; group < data + kGroups * kGroupBytes; group += kGroupBytes) {
        for (int unit = 0; unit < kUnits; ++unit, out += kUnitSamples) {
            int16_t left[kUnitSamples], right[kUnitSamples];
            decode_unit(group, unit, history.left, left);
            if (stereo) {  // every second unit is the right side of the one before
                decode_unit(group, ++unit, history.right, right);
            }
            for (int i = 0; i < kUnitSamples; ++i) {
                out[i] = {left[i], stereo ? right[i] : left[i]};
            }
        }
    }
    return int(out - begin);
}

int resample_to_44100(const StereoFrame* in, int count, int rate, StereoFrame* out) {
    int frames = 0;
    for (int i = 0, phase = 0; i < count && frames < kXaOutputFrames; ++frames) {
        const StereoFrame& from = in[i];
        const StereoFrame& to = in[std::min(i + 1, count - 1)];
        const auto between = [&](int a, int b) {
            return int16_t(a + int64_t(b - a) * phase / kOutputRate);
        };
        out[frames] = {between(from.left, to.left), between(from.right, to.right)};
        for (phase += rate; phase >= kOutputRate; phase -= kOutputRate) {
            ++i;
        }
    }
    return frames;
}
