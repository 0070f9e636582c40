// Looks through an ordering table before the GPU draws it, to find the parts of the user interface
// that a wide picture must keep together: what lies in front and touches forms a group, and each
// group belongs to an edge of the screen or to its middle. Emulation thread only.
#pragma once

#include <stdint.h>

#include "support/c_linkage.h"

PSX_C_BEGIN

// For every list that DMA walks. Returns the cycles that this takes, or 0: it was not looked at.
uint32_t gpu_ws_prepass_linked_list(uint32_t list_address);
void gpu_ws_forget_ui_parts(void);

// What a command of the list that is being drawn belongs to.
typedef struct UiPart {
    int32_t anchor_x, anchor_y;  // of its group: the point that stays where it is
    int32_t side;  // -1 the left edge, 0 the middle or its own place, 1 the right edge
    uint32_t group;
    int32_t shared;  // by two players side by side: each half shows it
} UiPart;

// Where parts lie, by their commands' addresses: 0 for nearly all others.
enum { UI_PART_PLACES = 4096 };
extern uint16_t g_ui_part_places[UI_PART_PLACES];
static inline int gpu_ws_may_be_ui_part(uint32_t source) {
    return g_ui_part_places[source / 4 % UI_PART_PLACES] != 0;
}

// Null for everything else. Where the words are no longer the ones that were looked at, nothing is
// known of the rest of the list either.
const UiPart* gpu_ws_find_ui_part(uint32_t source, const uint32_t* words, int count);

typedef struct UiPrepassStats {
    uint32_t nodes, items, kept, groups;
    int32_t front;  // rank of the layer in front; -1: none
    int32_t dense;  // so many parts that they are a menu's: all keep to the middle, one by one
    uint64_t changed;
    uint64_t found, moved;  // commands of parts, and those that were moved with their group
} UiPrepassStats;
UiPrepassStats gpu_ws_ui_prepass_stats(void);
void gpu_ws_note_ui_part_moved(void);
int gpu_ws_ui_part_at(uint32_t index, int32_t box[4], UiPart* part);  // 0: there are no more

PSX_C_END
