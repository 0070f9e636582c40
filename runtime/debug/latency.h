// From input to picture: when each frame's pads were read, when it was due, and how long showing it
// took. debug/hooks.h has the functions that stamp frames. Emulation thread only, unless noted.
#pragma once

// JSON for the newest frames (0: 240 in the summary, 120 in the dump), in microseconds. Both return
// the length of the text.
int latency_ring_summary_json(char* text, int size, int frames);
int latency_ring_dump_json(char* text, int size, int frames);

// The frame that began last; null before the first. A thread that shows pictures of earlier frames
// tells which one comes now: from then on its marks belong to that one.
typedef struct LatencyFrame LatencyFrame;
LatencyFrame* latency_ring_frame(void);
void latency_ring_show(LatencyFrame* frame);  // any thread
