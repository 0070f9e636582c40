#include "frontend/frame_audio.h"

FrameAudio g_frame_audio = {FRAME_AUDIO_NORMAL, 0, false};
int g_audio_unmute_resync = 0;
int g_turbo_audio_sink_enabled = 0;
int g_turbo_audio_sink_active = 0;
uint64_t g_turbo_audio_sink_frames = 0;
