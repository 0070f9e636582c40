// Looks through an ordering table before the GPU draws it. A picture that is stretched when it is
// shown needs that: the parts of the interface in front are squeezed to keep their shape, and those
// that touch have to move as one piece, each towards an edge of the screen or its middle. Emulation
// thread only.
#pragma once

#include <stdint.h>

// For every list that DMA walks, before it does.
void gpu_ws_prepass_linked_list(uint32_t list_address);
void gpu_ws_forget_ui_parts(void);

// While DMA walks the list, it tells of every node that it begins: once one is no longer what it
// was, nothing is known of the rest either.
extern int g_ui_parts_known;
void gpu_ws_validate_linked_list_node(uint32_t node, uint32_t words);

// What a command of the list that is being drawn belongs to.
typedef struct UiPart {
    int32_t anchor_x, anchor_y;  // of its group: the point that stays where it is
    uint32_t group;
    int32_t shared;  // by two players side by side: each half shows it
} UiPart;

// A table by the address of a command: 0 says that it is no part, for nearly all that are none. A
// game may also keep all packets of its interface in one place (`nw_left_hud_packet_lo`, see
// enhance/widescreen_game.h).
enum { UI_PART_PLACES = 4096 };
extern uint16_t g_ui_part_places[UI_PART_PLACES];
extern uint32_t g_ui_packets, g_ui_packets_size;
static inline int gpu_ws_may_be_ui_part(uint32_t source) {
    return g_ui_part_places[source / 4 % UI_PART_PLACES] != 0 ||
           source - g_ui_packets < g_ui_packets_size;
}

// Null for everything else.
const UiPart* gpu_ws_find_ui_part(uint32_t source, const uint32_t* words, int count);
void gpu_ws_note_ui_part_moved(void);

enum { UI_STALE_NO_NODE, UI_STALE_HEADER, UI_STALE_LENGTH, UI_STALE_WORDS, UI_STALE_COMMAND };

typedef struct UiPrepassStats {
    // Of the last list.
    int32_t front;  // rank of the layer in front; -1: none
    int32_t dense;  // so many parts that they are a menu's: all keep to the middle, one by one
    uint32_t parts, left_out;                        // of the items that were found
    uint32_t other_commands, degenerate, too_large;  // no items
    uint32_t slanted, panels, enclosed;  // quads that are no rectangles; parts behind, and on parts
    // Since the program's start.
    uint32_t over_limit;
    uint32_t stale, stale_because[5], stale_address;
    uint64_t found, moved;  // commands of parts, and those that were moved with their group
} UiPrepassStats;
UiPrepassStats gpu_ws_ui_prepass_stats(void);

typedef struct UiItem {
    int32_t x, y, width, height;  // from the screen's left edge
    uint32_t source;              // key of its address
    uint32_t style;               // alike for neighbours in a line of text
    int32_t rank;                 // of its layer: higher is further in front
    uint8_t opcode;
    UiPart part;
} UiItem;
// 0: there are no more. Of what was left out, only the first eight are kept.
int gpu_ws_ui_item_at(uint32_t index, UiItem* item);
int gpu_ws_ui_left_out_at(uint32_t index, UiItem* item);
