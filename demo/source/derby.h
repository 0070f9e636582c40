// The game: two cars, barrels, and a minute and a half.
#pragma once

#include "camera.h"

typedef struct Driver {
    int plays;  // somebody holds the pad; otherwise the car drives by itself
    int score;
    int row;         // barrels knocked over shortly after each other
    int row_frames;  // left for the next one
    int gain;        // what is shown as just won
    int gain_frames;
} Driver;

extern Driver drivers[2];

void place_cars(void);

// Reads the pads and moves everything on by the pictures that the last frame lasted, so that long
// frames do not slow the game down. Returns their number. `throttle` 0 keeps the cars at the start.
int move_derby(int throttle, int counts);

// The yard as one of the views of a frame.
void draw_yard(const Camera* camera, int top, int height);

// From the start to the last second and the result, or to where a player ends it. The cars stand at
// the start. `name` is that of the barrels' arrangement.
// Returns the best score of a player.
int play_round(const char* name);
