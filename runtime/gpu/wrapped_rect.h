// Rectangles that run over VRAM's edges and go on at the other side.
#pragma once

#include <algorithm>

#include "gpu/gpu_ports.h"
#include "gpu/pixel_rect.h"

// Calls visit(piece, column, row) for each of the up to four pieces; column and row tell where in
// the rectangle the piece starts.
template <typename Visit>
void for_each_wrapped_piece(int x, int y, int w, int h, Visit&& visit) {
    x &= VRAM_WIDTH - 1;
    y &= VRAM_HEIGHT - 1;
    w = std::min(w, VRAM_WIDTH);
    h = std::min(h, VRAM_HEIGHT);
    for (int row = 0; row < h;) {
        const int top = (y + row) & (VRAM_HEIGHT - 1), rows = std::min(h - row, VRAM_HEIGHT - top);
        for (int column = 0; column < w;) {
            const int left = (x + column) & (VRAM_WIDTH - 1);
            const int columns = std::min(w - column, VRAM_WIDTH - left);
            visit(PixelRect{left, top, left + columns - 1, top + rows - 1}, column, row);
            column += columns;
        }
        row += rows;
    }
}
