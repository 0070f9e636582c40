#include "rival.h"

#include "barrels.h"
#include "derby.h"
#include "maths.h"

enum {
    PATIENCE = 25,  // frames
    BACK_OFF = 45,
    GO_AROUND = 90,
    LOOK_AHEAD = 900,  // rather a barrel before the car than one behind it
    SHARP_TURN = 600,
    TURNING_CIRCLE = 1100  // across; what lies beside the car and nearer can't be steered at
};

typedef struct Mind {
    int stood;   // frames without getting on
    int detour;  // frames left of it
    int side;    // how it steers there
} Mind;

static Mind minds[CARS];

// Away from what is in the way, to one side, and past it.
static Controls drive_around(Mind* mind, const Car* car) {
    mind->detour--;
    return (Controls){.throttle = mind->detour >= GO_AROUND ? -256 : 256,
                      .steering = mind->detour < GO_AROUND / 2 ? 0
                                  : car->forward < 0           ? -mind->side
                                                               : mind->side};
}

// It is no better than whom it drives against: once it is ahead, it takes its time.
static int eagerness(int number) {
    enum { USUAL = 200 };
    const Driver* other = &drivers[!number];
    const int lead = other->plays ? drivers[number].score - other->score * 9 / 10 : 0;
    return lead > 0 ? maximum(80 - lead * 4, 0) : minimum(USUAL - lead, 256);
}

Controls drive_by_itself(int number) {
    const Car* car = &cars[number];
    Mind* mind = &minds[number];
    const int pace = eagerness(number);
    mind->stood = pace && magnitude(car->forward) < 1 << 8 ? mind->stood + 1 : 0;
    if (mind->stood > PATIENCE && mind->detour < GO_AROUND) {
        *mind = (Mind){.detour = BACK_OFF + GO_AROUND, .side = random_number() & 1 ? 256 : -256};
    }
    if (mind->detour > 0) {
        return drive_around(mind, car);
    }
    const int x = car->x >> 8, z = car->z >> 8;
    const int heading = car->heading >> 4;
    int to_x = 0, to_z = 0;
    find_barrel(x + (LOOK_AHEAD * sine(heading) >> 12), z + (LOOK_AHEAD * cosine(heading) >> 12),
                &to_x, &to_z);
    const int turn = turn_between(heading, direction_of(to_x - x, to_z - z));
    const int sharp = magnitude(turn) > SHARP_TURN;
    if (sharp && distance(to_x - x, to_z - z) < TURNING_CIRCLE) {
        return (Controls){.throttle = pace};  // first away from it
    }
    return (Controls){.throttle = sharp ? minimum(pace, 110) : pace,
                      .steering = limited(turn, -256, 256)};
}
