#include "support/pad_signs.h"

void draw_dpad_sign(const Canvas& canvas, int x, int center) {
    fill_rect(canvas, x + 7, center - 7, 5, 15, 0xFFD7DCE6);
    fill_rect(canvas, x + 2, center - 2, 15, 5, 0xFFD7DCE6);
}

void draw_cross_sign(const Canvas& canvas, int x, int center) {
    for (int i = 0; i < 11; ++i) {
        fill_rect(canvas, x + 3 + i, center - 6 + i, 2, 2, 0xFF5FA8FF);
        fill_rect(canvas, x + 13 - i, center - 6 + i, 2, 2, 0xFF5FA8FF);
    }
}

void draw_square_sign(const Canvas& canvas, int x, int center) {
    outline_rect(canvas, x + 3, center - 6, 13, 13, 2, 0xFFFF7EB6);
}

void draw_circle_sign(const Canvas& canvas, int x, int center) {
    for (int dy = -8; dy <= 8; ++dy) {
        for (int dx = -8; dx <= 8; ++dx) {
            const int distance = dx * dx + dy * dy;
            if (distance > 25 && distance <= 64) {
                fill_rect(canvas, x + 9 + dx, center + dy, 1, 1, 0xFFFF6B6B);
            }
        }
    }
}
