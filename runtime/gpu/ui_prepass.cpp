#include "gpu/ui_prepass.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <numeric>
#include <vector>

#include "core/memory/memory_bus.h"
#include "core/memory/mod_memory.h"
#include "enhance/tile_columns.h"
#include "enhance/widescreen.h"
#include "gpu/draw_command.h"
#include "gpu/gpu_ports.h"
#include "gpu/gpu_registers.h"
#include "support/bytes.h"

uint16_t g_ui_part_places[UI_PART_PLACES];

namespace {

constexpr uint32_t MOST_NODES = 8192, LONGEST_NODE = 255, END = 0xFFFFFF;
constexpr size_t MOST_ITEMS = UI_PART_PLACES / 2;

struct Item {
    uint32_t key;    // of the command's guest address
    uint32_t style;  // alike for neighbours in a line of text
    PixelRect box;   // from the screen's left edge; x1 and y1 exclusive
    int rank;        // of its layer; higher is further in front
    bool is_rectangle, is_upright, is_panel, is_sprite;
    bool in_whole_width;  // its drawing area spans the screen
    bool kept;
    int words;
    uint64_t hash;
    UiPart part;
};

// Which item a command is: each has its number, from 1 on, at the first free place from its address
// on. Nearly all commands are none, and find their place empty.

size_t first_place(uint32_t key) {  // the same for a packet's address and its key
    return key / 4 % UI_PART_PLACES;
}

void add_to_places(uint32_t key, size_t item) {
    size_t place = first_place(key);
    while (g_ui_part_places[place]) {
        place = (place + 1) % UI_PART_PLACES;
    }
    g_ui_part_places[place] = uint16_t(item + 1);
}

const Item* find_item(const std::vector<Item>& items, uint32_t key) {
    for (size_t place = first_place(key); g_ui_part_places[place];
         place = (place + 1) % UI_PART_PLACES) {
        if (const Item& item = items[g_ui_part_places[place] - 1u]; item.key == key) {
            return &item;
        }
    }
    return nullptr;
}

struct {
    std::vector<Item> items;
    UiPrepassStats stats;
} prepass;

void forget_items() {
    prepass.items.clear();
    std::fill(std::begin(g_ui_part_places), std::end(g_ui_part_places), uint16_t(0));
}

int width_of(const PixelRect& box) {
    return box.x1 - box.x0;
}
int height_of(const PixelRect& box) {
    return box.y1 - box.y0;
}

// ---- The list -----------------------------------------------------------------------------------

struct Screen {
    int x, width, height;  // x is that of one player's half, where it is shown alone
};

bool fills_too_much(const PixelRect& box, const Screen& screen) {
    const int border = screen.width / 64;
    return (box.x0 <= border && box.x1 >= screen.width - border) ||
           (width_of(box) > screen.width / 2 && height_of(box) > screen.height / 4);
}

bool shows_flat_picture(const DrawCommand& command) {
    const DrawVertex(&v)[4] = command.vertices;
    return command.corners == 4 && command.has(DRAW_TEXTURED) && !command.has(DRAW_SHADED) &&
           v[0].u == v[2].u && v[1].u == v[3].u && v[0].v == v[1].v && v[2].v == v[3].v;
}

struct Node {
    uint32_t address;
    uint8_t length;  // never 0
    bool in_whole_width;
    int rank;
};

struct NodeList {
    Node nodes[MOST_NODES];
    uint32_t count = 0;
    uint32_t cycles = 0;  // that DMA takes for all, with the empty ones
};

uint32_t style_of(const DrawCommand& command, const uint32_t* words, const PixelRect& box) {
    const bool rectangle = command.shape == DRAW_RECTANGLE;
    uint32_t style = uint32_t(std::max((box.y0 + box.y1) / 2, 0)) / 3 & ~7u;
    if (command.has(DRAW_TEXTURED)) {
        style ^= (words[2] >> 16) * 0x9E3779B1 ^ (rectangle ? 0 : uint32_t(command.texpage) << 11);
    }
    return style ^ (rectangle ? 2 : 1);
}

void collect(uint32_t address, const uint32_t* words, int count, const Node& node,
             const Screen& screen) {
    DrawCommand command;
    const bool wide_x = g_bg2d_has_views && bg2d_has_far_x(address, words, count);
    if (prepass.items.size() >= MOST_ITEMS ||
        !draw_decode(words, {.texpage = 0, .source = address, .wide_x = wide_x}, command) ||
        command.shape == DRAW_LINE) {
        return;
    }
    const bool rectangle = command.shape == DRAW_RECTANGLE;
    const PixelRect& bounds = command.bounds;
    const PixelRect box = {bounds.x0 - screen.x, bounds.y0, bounds.x1 - screen.x + rectangle,
                           bounds.y1 + rectangle};
    if (width_of(box) <= 0 || height_of(box) <= 0 || fills_too_much(box, screen)) {
        return;
    }
    const bool upright = rectangle || command.fills_its_box();
    if (upright) {
        prepass.stats.front = std::max(prepass.stats.front, node.rank);
    }
    const bool variable_rectangle = (command.opcode & 0xFC) == 0x60;
    prepass.items.push_back({.key = psx_gpu_packet_key(address),
                             .style = style_of(command, words, box),
                             .box = box,
                             .rank = node.rank,
                             .is_rectangle = rectangle,
                             .is_upright = upright,
                             .is_panel = variable_rectangle || (command.opcode & 0xEC) == 0x28,
                             .is_sprite = rectangle || (upright && shows_flat_picture(command)),
                             .in_whole_width = node.in_whole_width,
                             .kept = false,
                             .words = count,
                             .hash = draw_hash_words(words, count),
                             .part = {}});
}

// The interface lies in front, at the list's end. What is drawn this many layers behind a piece of
// the world has nothing to do with it.
constexpr int LAYERS_LOOKED_AT = 16;

uint32_t word_at(uint32_t address) {
    return address < g_psx_ram_size ? load_le<uint32_t>(g_psx_ram + address)
                                    : psx_read_word(address);
}

// Those that hold something. False when the list has no end.
bool read_nodes(uint32_t address, NodeList& nodes) {
    const uint32_t ram_size = g_psx_ram_size;
    uint32_t words = 0, header = word_at(address);
    int rank = -1;
    Node* node = nodes.nodes;
    for (uint32_t read = 1; read <= MOST_NODES; ++read) {
        const uint32_t next = header & END;
        if (const uint32_t length = header >> 24) {
            *node++ = {address, uint8_t(length), false, rank};
            words += length;
        } else {
            ++rank;
        }
        if (next < ram_size) [[likely]] {
            address = next & ~3u;
            header = load_le<uint32_t>(g_psx_ram + address);
        } else if (next == END) {
            nodes.count = uint32_t(node - nodes.nodes);
            nodes.cycles = read + words;
            prepass.stats.nodes = read;
            return true;
        } else {
            address = psx_mod_gpu_dma_resolve_address(next);
            header = word_at(address);
        }
    }
    return false;
}

// Calls visit(address, words, count).
template <typename Visit>
void for_each_command(const Node& node, Visit&& visit) {
    uint32_t words[LONGEST_NODE];
    const uint32_t first = node.address + 4;
    if (first + 4 * node.length <= g_psx_ram_size) {
        std::memcpy(words, g_psx_ram + first, 4 * size_t(node.length));
    } else {
        for (uint32_t i = 0; i < node.length; ++i) {
            words[i] = word_at(psx_mod_gpu_dma_resolve_address(first + 4 * i));
        }
    }
    for (uint32_t at = 0; at < node.length;) {
        const uint32_t opcode = words[at] >> 24;
        const int count = gpu_gp0_command_word_count(opcode);
        if (count < 1 || opcode >> 5 == 5 || at + uint32_t(count) > node.length) {
            return;
        }
        visit(first + 4 * at, words + at, count);
        at += uint32_t(count);
    }
}

// Where two players share the screen, an area may be that of one of them.
void note_draw_areas(NodeList& nodes, const Screen& screen) {
    int left = int(gpu.draw_area_left), right = int(gpu.draw_area_right);
    for (uint32_t i = 0; i < nodes.count; ++i) {
        for_each_command(nodes.nodes[i], [&](uint32_t, const uint32_t* words, int) {
            const uint32_t opcode = words[0] >> 24;
            left = opcode == 0xE3 ? int(words[0] & 0x3FF) : left;
            right = opcode == 0xE4 ? int(words[0] & 0x3FF) : right;
        });
        nodes.nodes[i].in_whole_width = right - left + 1 >= screen.width;
    }
}

bool is_enclosed(const Item& item);

// From the front backwards, until only the world can follow.
void collect_front(const NodeList& nodes, const Screen& screen) {
    std::vector<Item>& items = prepass.items;
    size_t asked = 0;  // items of which it is known that they are no piece of the world
    for (size_t i = nodes.count; i > 0 && nodes.nodes[i - 1].rank >= 0; --i) {
        const Node& node = nodes.nodes[i - 1];
        while (asked < items.size() && node.rank < items[asked].rank - LAYERS_LOOKED_AT) {
            if (!items[asked].is_upright && !is_enclosed(items[asked])) {
                return;
            }
            ++asked;
        }
        const size_t first = items.size();
        for_each_command(node, [&](uint32_t address, const uint32_t* words, int count) {
            if (const uint32_t opcode = words[0] >> 24; opcode >= 0x20 && opcode < 0x80) {
                collect(address, words, count, node, screen);
            }
        });
        std::reverse(items.begin() + ptrdiff_t(first), items.end());
    }
}

// Returns the cycles of its walk; 0: it has no end.
uint32_t read_list(uint32_t first, const Screen& screen) {
    static NodeList nodes;
    if (!read_nodes(first, nodes)) {
        return 0;
    }
    if (gpu_ws_ui_serves_two_players()) {
        note_draw_areas(nodes, screen);
    }
    collect_front(nodes, screen);
    std::reverse(prepass.items.begin(), prepass.items.end());
    return nodes.cycles;
}

// ---- What belongs to the interface --------------------------------------------------------------

bool overlap(int a0, int a1, int b0, int b1) {
    return a0 < b1 && b0 < a1;
}
bool contains(const PixelRect& outer, const PixelRect& inner) {
    return outer.x0 <= inner.x0 && outer.y0 <= inner.y0 && outer.x1 >= inner.x1 &&
           outer.y1 >= inner.y1;
}
// Between two spans; 0 where they touch.
int gap(int a0, int a1, int b0, int b1) {
    return std::max({b0 - a1, a0 - b1, 0});
}

// A panel behind something that is kept, or a small thing that touches it.
bool backs(const Item& item, const Item& front, const Screen& screen) {
    const PixelRect &a = item.box, &b = front.box;
    if (item.is_panel && contains(a, b)) {
        return true;
    }
    const bool small = width_of(a) <= screen.width / 4 && height_of(a) <= screen.height / 4;
    return small && overlap(a.x0, a.x1, b.x0, b.x1) && gap(a.y0, a.y1, b.y0, b.y1) <= 4;
}

// Whether a polygon lies in front of panels that together enclose it: a needle on its dial.
bool is_enclosed(const Item& item) {
    PixelRect around = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    for (const Item& panel : prepass.items) {
        const PixelRect &a = item.box, &b = panel.box;
        if (panel.is_upright && panel.rank <= item.rank && overlap(a.x0, a.x1, b.x0, b.x1) &&
            overlap(a.y0, a.y1, b.y0, b.y1) && (panel.is_sprite || panel.rank == item.rank)) {
            around = {std::min(around.x0, b.x0), std::min(around.y0, b.y0),
                      std::max(around.x1, b.x1), std::max(around.y1, b.y1)};
        }
    }
    return contains(around, item.box);
}

// The layer up to which only the interface was drawn: the first one with polygons of the world.
int last_layer_of_interface() {
    std::vector<const Item*> polygons;
    for (const Item& item : prepass.items) {
        if (!item.is_upright) {
            polygons.push_back(&item);
        }
    }
    std::sort(polygons.begin(), polygons.end(),
              [](const Item* a, const Item* b) { return a->rank > b->rank; });
    const auto world = std::find_if(polygons.begin(), polygons.end(),
                                    [](const Item* item) { return !is_enclosed(*item); });
    return world == polygons.end() ? -1 : (*world)->rank;
}

void keep_interface(const Screen& screen) {
    std::vector<Item>& items = prepass.items;
    const int front = prepass.stats.front, last = last_layer_of_interface();
    int second = -1;
    for (Item& item : items) {
        const bool in_front = item.rank > last || (item.is_rectangle && item.rank == last);
        item.kept = in_front && (item.is_sprite || !item.is_upright || item.rank == front);
        if (item.is_upright && item.rank < front) {
            second = std::max(second, item.rank);
        }
    }
    const auto is_backed = [&](const Item& item) {
        return std::any_of(items.begin(), items.end(), [&](const Item& other) {
            return other.kept && backs(item, other, screen);
        });
    };
    for (bool more = true; more;) {
        more = false;
        for (Item& item : items) {
            if (!item.kept && item.is_upright && item.rank == second && is_backed(item)) {
                item.kept = more = true;
            }
        }
    }
    std::erase_if(items, [](const Item& item) { return !item.kept; });
}

// ---- Groups -------------------------------------------------------------------------------------

bool belong_together(const Item& a, const Item& b, bool consecutive) {
    constexpr int NEAR_ROWS = 4, NEAR_COLUMNS = 24;
    const int columns = gap(a.box.x0, a.box.x1, b.box.x0, b.box.x1);
    const int rows = gap(a.box.y0, a.box.y1, b.box.y0, b.box.y1);
    return (overlap(a.box.x0, a.box.x1, b.box.x0, b.box.x1) && rows <= NEAR_ROWS) ||
           (a.style == b.style && columns <= NEAR_COLUMNS) ||
           (consecutive && columns <= NEAR_COLUMNS && rows <= NEAR_ROWS);
}

// The number of each item's group, which is that of one of its items.
std::vector<uint32_t> find_groups() {
    const std::vector<Item>& items = prepass.items;
    std::vector<uint32_t> root(items.size());
    std::iota(root.begin(), root.end(), 0u);
    if (prepass.stats.dense) {
        return root;
    }
    const auto find = [&root](uint32_t i) {
        while (root[i] != i) {
            i = root[i] = root[root[i]];
        }
        return i;
    };
    for (uint32_t i = 0; i < items.size(); ++i) {
        for (uint32_t j = i + 1; j < items.size(); ++j) {
            if (belong_together(items[i], items[j], j == i + 1)) {
                root[find(j)] = find(i);
            }
        }
    }
    for (uint32_t i = 0; i < items.size(); ++i) {
        root[i] = find(i);
    }
    return root;
}

struct Group {
    PixelRect box = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    bool in_whole_width = true;

    void add(const Item& item) {
        box = {std::min(box.x0, item.box.x0), std::min(box.y0, item.box.y0),
               std::max(box.x1, item.box.x1), std::max(box.y1, item.box.y1)};
        in_whole_width &= item.in_whole_width;
    }
    // Something small on the line between two players' halves.
    bool is_shared(const Screen& screen) const {
        const int middle = screen.width / 2;
        return in_whole_width && box.x0 < middle && box.x1 > middle && width_of(box) <= middle &&
               height_of(box) <= screen.height / 4;
    }
};

void form_groups(const Screen& screen) {
    std::vector<Item>& items = prepass.items;
    const std::vector<uint32_t> numbers = find_groups();
    std::vector<Group> groups(items.size());
    for (size_t i = 0; i < items.size(); ++i) {
        groups[numbers[i]].add(items[i]);
    }
    const bool in_place = gpu_ws_ui_stays_in_place() && !prepass.stats.dense;
    const bool two_players = gpu_ws_ui_serves_two_players();
    for (size_t i = 0; i < items.size(); ++i) {
        const Group& group = groups[numbers[i]];
        const PixelRect& box = group.box;
        const int third = 3 * (box.x0 + box.x1);  // six times its centre
        const bool shared = two_players && group.is_shared(screen);
        const bool in_middle = in_place || prepass.stats.dense || shared;
        const int side = in_middle                  ? 0
                         : third < 2 * screen.width ? -1
                         : third > 4 * screen.width ? 1
                                                    : 0;
        const int anchor =
            in_place && !shared ? (box.x0 + box.x1) / 2 : (side + 1) * screen.width / 2;
        const bool above = box.y0 + box.y1 < screen.height;
        items[i].part = {.anchor_x = screen.x + anchor,
                         .anchor_y = above ? box.y0 : box.y1,
                         .side = side,
                         .group = numbers[i],
                         .shared = shared};
        prepass.stats.groups += numbers[i] == i;
    }
}

}  // namespace

uint32_t gpu_ws_prepass_linked_list(uint32_t list_address) {
    constexpr size_t DENSE = 32;
    gpu_ws_forget_ui_parts();
    if (!gpu_ws_arranges_ui()) {
        return 0;
    }
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const Screen screen = {ws_disp_x(), ws_disp_w(), display.height > 0 ? display.height : 240};
    const uint32_t cycles = read_list(list_address, screen);
    if (cycles == 0 || prepass.stats.front < 0) {
        forget_items();
        return cycles;
    }
    prepass.stats.items = uint32_t(prepass.items.size());
    keep_interface(screen);
    prepass.stats.kept = uint32_t(prepass.items.size());
    prepass.stats.dense = prepass.items.size() >= DENSE && gpu_ws_ui_may_be_dense();
    form_groups(screen);
    for (size_t i = 0; i < prepass.items.size(); ++i) {
        add_to_places(prepass.items[i].key, i);
    }
    return cycles;
}

void gpu_ws_forget_ui_parts() {
    if (!prepass.items.empty()) {
        forget_items();
    }
    const UiPrepassStats& old = prepass.stats;
    prepass.stats = {.front = -1, .changed = old.changed, .found = old.found, .moved = old.moved};
}

const UiPart* gpu_ws_find_ui_part(uint32_t source, const uint32_t* words, int count) {
    const Item* item =
        source == GPU_NO_SOURCE ? nullptr : find_item(prepass.items, psx_gpu_packet_key(source));
    if (!item) {
        return nullptr;
    }
    if (item->words != count || item->hash != draw_hash_words(words, count)) {
        // The game writes another list already, so the rest of this one cannot be trusted either.
        ++prepass.stats.changed;
        forget_items();
        return nullptr;
    }
    ++prepass.stats.found;
    return &item->part;
}

void gpu_ws_note_ui_part_moved() {
    ++prepass.stats.moved;
}

UiPrepassStats gpu_ws_ui_prepass_stats() {
    return prepass.stats;
}

int gpu_ws_ui_part_at(uint32_t index, int32_t box[4], UiPart* part) {
    if (index >= prepass.items.size()) {
        return 0;
    }
    const Item& item = prepass.items[index];
    const int32_t edges[4] = {item.box.x0, item.box.y0, item.box.x1, item.box.y1};
    std::copy_n(edges, 4, box);
    *part = item.part;
    return 1;
}
