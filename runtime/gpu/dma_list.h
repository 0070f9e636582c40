// Walks a chain of packets in guest memory, one step for each guest cycle: how DMA hands the GPU an
// ordering table. A node is a header word (packet words in bits 24-31, next node in bits 0-23) and
// its packet; the address 0xFFFFFF ends the chain. The walk can stop between any two steps, so that
// guest time and save states may cut it anywhere. Emulation thread only.
#pragma once

#include <stdint.h>

#define DMA_LIST_END 0xFFFFFFu

enum { DMA_LIST_IDLE, DMA_LIST_HEADER, DMA_LIST_BEGIN_NODE, DMA_LIST_EMIT };

// In the order of the save state.
typedef struct DmaListWalk {
    uint8_t active;
    uint8_t phase;       // DMA_LIST_...
    uint8_t emit;        // the packet of this node is passed on
    uint8_t aborted;     // ended at the node limit
    uint32_t start;      // first node
    uint32_t node;       // current node
    uint32_t next;       // as the header names it
    uint32_t words;      // packet words of the current node
    uint32_t word;       // ... that were read already
    uint32_t owed;       // cycles before the next step
    uint32_t nodes;      // headers read
    uint32_t max_nodes;  //
    uint32_t steps;      // headers and words read
    int32_t rank;        // empty nodes so far, counted from -1
} DmaListWalk;

// Where the words come from and go to. Only `read_word` is required.
typedef struct DmaListOps {
    uint32_t (*resolve_address)(void* context, uint32_t address);
    uint32_t (*read_word)(void* context, uint32_t address);
    int (*begin_node)(void* context, uint32_t node, uint32_t words);  // 0: skip its packet
    void (*emit_word)(void* context, uint32_t address, uint32_t word);
    // Reads and passes on several words at once. 0: they have to go one by one.
    int (*emit_words)(void* context, uint32_t address, uint32_t words);
    void (*complete)(void* context, int aborted);
    // Optional. Moves `node` on behind nodes without words, at most `most`, as far as nobody wants
    // to know of them; returns how many those are.
    uint32_t (*pass_empty)(void* context, uint32_t* node, uint32_t most);
} DmaListOps;

void dma_gpu_ll_start(DmaListWalk* walk, uint32_t address, uint32_t max_nodes);
void dma_gpu_ll_cancel(DmaListWalk* walk);

// Cycles to the next step; 0xFFFFFFFF when no walk runs.
uint32_t dma_gpu_ll_cycles_to_event(const DmaListWalk* walk);

void dma_gpu_ll_advance(DmaListWalk* walk, uint32_t cycles, const DmaListOps* ops, void* context);

// Cycles to the step that ends the walk, or `limit` when that is nearer. Reads ahead through the
// headers with `peek`, which refuses (0) what it cannot read without side effects; the answer then
// is the distance to that header. It holds while nobody writes to the list.
uint32_t dma_gpu_ll_cycles_to_end(const DmaListWalk* walk, uint32_t limit, const DmaListOps* ops,
                                  void* context, int (*peek)(uint32_t address, uint32_t* word));
