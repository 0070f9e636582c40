// The picture: the lists of packets that the GPU works through as soon as a frame is made, and two
// buffers that it draws into in turn. A list is sorted by depth: packets at a greater depth are
// drawn first.
#pragma once

#include <stdint.h>

#include "fast_memory.h"

enum {
    SCREEN_WIDTH = 320,
    SCREEN_HEIGHT = 240,
    SIDE_MARGIN = 140  // columns to both sides that a wide picture may show
};

// What lies behind and before everything that has a depth. The first entry leads to the next list.
enum {
    DEPTH_FRONT = 1,
    DEPTH_NEAR,
    DEPTH_FAR = 590,
    DEPTH_FENCE,
    DEPTH_SHADOWS,
    DEPTH_GROUND,
    DEPTH_HILLS,
    DEPTH_SKY,
    DEPTH_AREA,  // where on the screen this list draws
    DEPTHS
};

// The list that packets go to now, and where the next one is written.
#define depth_table (FAST->depth_table)
#define next_packet (FAST->next_packet)

#define GPU_XY(x, y) (((uint32_t)(x)&0xFFFF) | (uint32_t)(y) << 16)
#define GPU_RGB(r, g, b) ((uint32_t)(r) | (uint32_t)(g) << 8 | (uint32_t)(b) << 16)
#define GPU_NEUTRAL GPU_RGB(128, 128, 128)  // textures as they are

enum {
    GPU_QUAD = 0x28000000,
    GPU_SMOOTH_QUAD = 0x38000000,
    GPU_TEXTURED_QUAD = 0x2C000000,
    GPU_SMOOTH_TEXTURED_QUAD = 0x3C000000,
    GPU_RECTANGLE = 0x60000000,
    GPU_SPRITE = 0x64000000,
    GPU_BLENDED = 0x02000000,
    GPU_MODE = 0xE1000000
};

// Hands over the packet whose words begin behind `next_packet`: its first word stays for the link.
static inline void add_packet(int depth, int words) {
    uint32_t* packet = next_packet;
    packet[0] = (uint32_t)words << 24 | depth_table[depth];
    depth_table[depth] = (uint32_t)packet & 0xFFFFFF;
    next_packet = packet + 1 + words;
}

#define ADD_PACKET(depth, ...)                                  \
    do {                                                        \
        const uint32_t words_[] = {__VA_ARGS__};                \
        for (int i_ = 0; i_ < (int)(sizeof words_ / 4); i_++) { \
            next_packet[1 + i_] = words_[i_];                   \
        }                                                       \
        add_packet(depth, sizeof words_ / 4);                   \
    } while (0)

// Between these, packets go to a short list of their own, with depths below GROUP_DEPTHS. It is
// drawn in one piece where the outer list has `depth`.
enum { GROUP_DEPTHS = 20 };
void begin_group(int depth);
void end_group(void);

// Between these, packets lie in memory of their own, for pictures wider than the console's:
// game.toml says where, and what is near the screen's left or right edge there goes to the
// picture's.
void begin_edges(void);
void end_edges(void);

void start_screen(void);
void show_film_frames(void);  // 24 bits a pixel, both frame buffers black
void upload(int x, int y, int width, int height, const void* pixels);  // to the GPU's memory

// One frame: begin_frame, then begin_view for each part of the screen and its packets,
// finish_frame.
void begin_frame(void);
void begin_view(int top, int height);
void finish_frame(void);  // draws it, and shows it with the next picture

// How many pictures the last frame lasted: more than 1 when it took long to make.
extern int frame_pictures;

// Whether this frame has nearly used up its memory: what is still to be drawn then stays away.
// There is room for 5000 more words, as many as one thing can take.
static inline int packets_run_out(void) {
    return next_packet > FAST->last_packet;
}

// Pictures shown since power-on for -1, see vsync.S.
int vsync(int mode);
void wait_for_picture(int count);
