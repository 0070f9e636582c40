#include "rival.h"

#include "barrels.h"
#include "maths.h"

enum {
    PATIENCE = 25,  // frames
    BACK_OFF = 45,
    GO_AROUND = 90,
    SHARP_TURN = 600
};

typedef struct Mind {
    int stood;   // frames without getting on
    int detour;  // frames left of it
    int side;    // how it steers there
} Mind;

static Mind minds[CARS];

// Away from what is in the way, to one side, and past it.
static Controls drive_around(Mind* mind) {
    if (--mind->detour >= GO_AROUND) {
        return (Controls){.throttle = -256, .steering = -mind->side};
    }
    return (Controls){.throttle = 200,
                      .steering = mind->detour > GO_AROUND * 2 / 3 ? mind->side : 0};
}

Controls drive_by_itself(int number) {
    const Car* car = &cars[number];
    Mind* mind = &minds[number];
    mind->stood = magnitude(car->forward) < 1 << 8 ? mind->stood + 1 : 0;
    if (mind->stood > PATIENCE && mind->detour < GO_AROUND) {
        *mind = (Mind){.detour = BACK_OFF + GO_AROUND, .side = random_number() & 1 ? 200 : -200};
    }
    if (mind->detour > 0) {
        return drive_around(mind);
    }
    const int x = car->x >> 8, z = car->z >> 8;
    int to_x = 0, to_z = 0;
    find_barrel(x, z, &to_x, &to_z);
    const int turn = turn_between(car->heading >> 4, direction_of(to_x - x, to_z - z));
    return (Controls){.throttle = magnitude(turn) > SHARP_TURN ? 110 : 200,
                      .steering = limited(turn, -256, 256)};
}
