// Tin barrels that wait to be knocked over. Some seconds later they stand again, dropped from
// above.
#pragma once

enum { BARRELS = 12 };

void place_barrel(int number, int x, int z);

// Moves all barrels by one frame. For each car, how many it has knocked over in this frame.
void move_barrels(int knocked[2]);

// The nearest standing barrel; 0 when there is none.
int find_barrel(int from_x, int from_z, int* x, int* z);

void draw_barrels(void);
