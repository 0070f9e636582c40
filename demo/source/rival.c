#include "rival.h"

#include "barrels.h"
#include "derby.h"
#include "maths.h"

enum {
    PATIENCE = 50,    // frames
    LEAST_WAY = 350,  // in that time; a car that is pressed against a wall only jitters
    BACK_OFF = 45,
    GO_AROUND = 90,
    LOOK_AHEAD = 900,  // rather a barrel before the car than one behind it
    SHARP_TURN = 600,
    TURNING_CIRCLE = 1100  // across; what lies beside the car and nearer can't be steered at
};

typedef struct Mind {
    int from_x, from_z;  // where it was
    int frames;          // ago
    int detour;          // frames left of it
    int side;            // how it steers there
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

// Whether it has hardly got on for a while.
static int hangs(Mind* mind, int x, int z) {
    if (mind->detour == 0 && ++mind->frames < PATIENCE) {
        return 0;
    }
    const int way = distance(x - mind->from_x, z - mind->from_z);
    mind->from_x = x;
    mind->from_z = z;
    mind->frames = 0;
    return mind->detour == 0 && way < LEAST_WAY;
}

// It is hardly better than whom it drives against: once it is ahead, it takes its time.
static int eagerness(int number) {
    enum { USUAL = 215, SLOWEST = 120 };
    const Driver* other = &drivers[!number];
    const int lead = other->plays ? drivers[number].score - other->score : 0;
    return limited(USUAL - lead * 2, SLOWEST, 256);
}

Controls drive_by_itself(int number) {
    const Car* car = &cars[number];
    Mind* mind = &minds[number];
    const int pace = eagerness(number);
    const int x = car->x >> 8, z = car->z >> 8;
    if (hangs(mind, x, z)) {
        mind->detour = BACK_OFF + GO_AROUND;
        mind->side = random_number() & 1 ? 256 : -256;
    }
    if (mind->detour > 0) {
        return drive_around(mind, car);
    }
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
