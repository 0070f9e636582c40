// What is written over the picture while a round lasts.
#pragma once

void draw_gauges(int number, int top, int height);  // of one driver, in a view of this height
void draw_time(int frames_left);                    // and the best score
void draw_result(void);
