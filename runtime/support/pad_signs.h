// The signs on the buttons of the console's pad, to say in menus what each of them does. They are
// 19 pixels wide and stand around the row `center`. Any thread.
#pragma once

#include "support/canvas.h"

void draw_dpad_sign(const Canvas& canvas, int x, int center);
void draw_cross_sign(const Canvas& canvas, int x, int center);
void draw_square_sign(const Canvas& canvas, int x, int center);
void draw_circle_sign(const Canvas& canvas, int x, int center);
