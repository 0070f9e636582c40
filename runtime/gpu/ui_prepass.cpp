#include "gpu/ui_prepass.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <unordered_map>
#include <vector>

#include "core/memory/memory_bus.h"
#include "core/memory/mod_memory.h"
#include "enhance/widescreen.h"
#include "gpu/draw_command.h"
#include "gpu/gpu_ports.h"
#include "gpu/gpu_registers.h"
#include "support/bytes.h"

namespace {

constexpr uint32_t MOST_NODES = 8192, END = 0xFFFFFF;
constexpr size_t MOST_ITEMS = 2048;
constexpr int LONGEST_COMMAND = 12;

struct Item {
    uint32_t key;    // of the command's guest address
    uint32_t style;  // alike for neighbours in a line of text
    PixelRect box;   // x1 and y1 exclusive
    int rank;        // of its layer; higher is further in front
    bool is_rectangle, is_upright, is_panel, is_sprite;
    bool kept;
    int words;
    uint64_t hash;
    UiPart part;
};

struct {
    std::vector<Item> items;
    std::unordered_map<uint32_t, size_t> by_key;
    uint32_t lowest_key = 0, highest_key = 0;
    UiPrepassStats stats;
} prepass;

int width_of(const PixelRect& box) {
    return box.x1 - box.x0;
}
int height_of(const PixelRect& box) {
    return box.y1 - box.y0;
}

// ---- The list -----------------------------------------------------------------------------------

struct Screen {
    int width, height;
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

uint32_t style_of(const DrawCommand& command, const uint32_t* words, const PixelRect& box) {
    const bool rectangle = command.shape == DRAW_RECTANGLE;
    uint32_t style = uint32_t(std::max((box.y0 + box.y1) / 2, 0)) / 3 & ~7u;
    if (command.has(DRAW_TEXTURED)) {
        style ^= (words[2] >> 16) * 0x9E3779B1 ^ (rectangle ? 0 : uint32_t(command.texpage) << 11);
    }
    return style ^ (rectangle ? 2 : 1);
}

void collect(uint32_t address, const uint32_t* words, int count, int rank, const Screen& screen) {
    DrawCommand command;
    if (prepass.items.size() >= MOST_ITEMS ||
        !draw_decode(words, {.texpage = 0, .source = address}, command) ||
        command.shape == DRAW_LINE) {
        return;
    }
    const bool rectangle = command.shape == DRAW_RECTANGLE;
    const PixelRect& bounds = command.bounds;
    const PixelRect box = {bounds.x0, bounds.y0, bounds.x1 + rectangle, bounds.y1 + rectangle};
    if (width_of(box) <= 0 || height_of(box) <= 0 || fills_too_much(box, screen)) {
        return;
    }
    const bool upright = rectangle || command.fills_its_box();
    if (upright) {
        prepass.stats.front = std::max(prepass.stats.front, rank);
    }
    const bool variable_rectangle = (command.opcode & 0xFC) == 0x60;
    prepass.items.push_back({.key = psx_gpu_packet_key(address),
                             .style = style_of(command, words, box),
                             .box = box,
                             .rank = rank,
                             .is_rectangle = rectangle,
                             .is_upright = upright,
                             .is_panel = variable_rectangle || (command.opcode & 0xEC) == 0x28,
                             .is_sprite = rectangle || (upright && shows_flat_picture(command)),
                             .kept = false,
                             .words = count,
                             .hash = draw_hash_words(words, count),
                             .part = {}});
}

// The interface lies in front, at the list's end. What is drawn this many layers behind a piece of
// the world has nothing to do with it.
constexpr int LAYERS_LOOKED_AT = 16;

struct Node {
    uint32_t address;
    uint32_t length;  // never 0
    int rank;
};

uint32_t word_at(uint32_t address) {
    return address < g_psx_ram_size ? load_le<uint32_t>(g_psx_ram + address)
                                    : psx_read_word(address);
}

// Those that hold something. False when the list has no end.
bool read_nodes(uint32_t node, std::vector<Node>& nodes) {
    int rank = -1;
    nodes.clear();
    for (uint32_t count = 1; count <= MOST_NODES; ++count) {
        const uint32_t header = word_at(node), length = header >> 24;
        if (length == 0) {
            ++rank;
        } else {
            nodes.push_back({node, length, rank});
        }
        const uint32_t next = header & END;
        if (next == END) {
            prepass.stats.nodes = count;
            return true;
        }
        node = next < g_psx_ram_size ? next & ~3u : psx_mod_gpu_dma_resolve_address(next);
    }
    return false;
}

void collect_node(const Node& node, const Screen& screen) {
    const auto address = [&node](uint32_t word) {
        return psx_mod_gpu_dma_resolve_address(node.address + 4 + 4 * word);
    };
    for (uint32_t at = 0; at < node.length;) {
        const uint32_t first = address(at), opcode = word_at(first) >> 24;
        const int count = gpu_gp0_command_word_count(opcode);
        if (count < 1 || opcode >> 5 == 5 || at + uint32_t(count) > node.length) {
            return;
        }
        if (opcode >= 0x20 && opcode < 0x80 && count <= LONGEST_COMMAND) {
            uint32_t words[LONGEST_COMMAND];
            for (int i = 0; i < count; ++i) {
                words[i] = word_at(address(at + uint32_t(i)));
            }
            collect(first, words, count, node.rank, screen);
        }
        at += uint32_t(count);
    }
}

bool is_enclosed(const Item& item);

// From the front backwards, until only the world can follow.
void collect_front(const std::vector<Node>& nodes, const Screen& screen) {
    std::vector<Item>& items = prepass.items;
    size_t asked = 0;  // items of which it is known that they are no piece of the world
    for (size_t i = nodes.size(); i > 0 && nodes[i - 1].rank >= 0; --i) {
        const Node& node = nodes[i - 1];
        while (asked < items.size() && node.rank < items[asked].rank - LAYERS_LOOKED_AT) {
            if (!items[asked].is_upright && !is_enclosed(items[asked])) {
                return;
            }
            ++asked;
        }
        const size_t first = items.size();
        collect_node(node, screen);
        std::reverse(items.begin() + ptrdiff_t(first), items.end());
    }
}

bool read_list(uint32_t first, const Screen& screen) {
    static std::vector<Node> nodes;
    if (!read_nodes(first, nodes)) {
        return false;
    }
    collect_front(nodes, screen);
    std::reverse(prepass.items.begin(), prepass.items.end());
    return true;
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

void form_groups(const Screen& screen) {
    std::vector<Item>& items = prepass.items;
    std::vector<uint32_t> root(items.size());
    std::iota(root.begin(), root.end(), 0u);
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
    std::vector<PixelRect> boxes(items.size(), {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN});
    for (uint32_t i = 0; i < items.size(); ++i) {
        PixelRect& box = boxes[find(i)];
        const PixelRect& item = items[i].box;
        box = {std::min(box.x0, item.x0), std::min(box.y0, item.y0), std::max(box.x1, item.x1),
               std::max(box.y1, item.y1)};
    }
    for (uint32_t i = 0; i < items.size(); ++i) {
        const PixelRect& box = boxes[find(i)];
        const int third = 3 * (box.x0 + box.x1);  // six times its centre
        const int side = third < 2 * screen.width ? -1 : third > 4 * screen.width ? 1 : 0;
        const bool in_place = gpu_ws_ui_stays_in_place();
        const bool above = box.y0 + box.y1 < screen.height;
        items[i].part = {
            .anchor_x = in_place ? (box.x0 + box.x1) / 2 : (side + 1) * screen.width / 2,
            .anchor_y = above ? box.y0 : box.y1,
            .side = in_place ? 0 : side,
            .group = find(i)};
        prepass.stats.groups += find(i) == i;
    }
}

}  // namespace

void gpu_ws_prepass_linked_list(uint32_t list_address) {
    prepass.items.clear();
    prepass.by_key.clear();
    const UiPrepassStats& old = prepass.stats;
    prepass.stats = {.front = -1, .changed = old.changed, .found = old.found, .moved = old.moved};
    if (!gpu_ws_arranges_ui()) {
        return;
    }
    GpuDisplayInfo display;
    gpu_get_display_info(&display);
    const Screen screen = {ws_disp_w(), display.height > 0 ? display.height : 240};
    if (!read_list(list_address, screen) || prepass.stats.front < 0) {
        prepass.items.clear();
        return;
    }
    prepass.stats.items = uint32_t(prepass.items.size());
    keep_interface(screen);
    prepass.stats.kept = uint32_t(prepass.items.size());
    form_groups(screen);
    prepass.lowest_key = UINT32_MAX;
    prepass.highest_key = 0;
    for (size_t i = 0; i < prepass.items.size(); ++i) {
        const uint32_t key = prepass.items[i].key;
        prepass.by_key.try_emplace(key, i);
        prepass.lowest_key = std::min(prepass.lowest_key, key);
        prepass.highest_key = std::max(prepass.highest_key, key);
    }
}

const UiPart* gpu_ws_find_ui_part(uint32_t source, const uint32_t* words, int count) {
    if (prepass.items.empty() || source == GPU_NO_SOURCE) {
        return nullptr;
    }
    const uint32_t key = psx_gpu_packet_key(source);
    if (key < prepass.lowest_key || key > prepass.highest_key) {
        return nullptr;
    }
    const auto found = prepass.by_key.find(key);
    if (found == prepass.by_key.end()) {
        return nullptr;
    }
    const Item& item = prepass.items[found->second];
    if (item.words != count || item.hash != draw_hash_words(words, count)) {
        ++prepass.stats.changed;
        return nullptr;
    }
    ++prepass.stats.found;
    return &item.part;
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
