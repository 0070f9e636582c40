#include "derby.h"

#include "art.h"
#include "barrels.h"
#include "camera.h"
#include "car.h"
#include "maths.h"
#include "pads.h"
#include "scenery.h"
#include "screen.h"
#include "sound.h"
#include "text.h"

enum {
    BARREL_POINTS = 10,
    ROW_FRAMES = 150,
    ROW_POINTS = 5,  // more for each barrel of a row, up to
    LONGEST_ROW = 6,
    JUMP_FRAMES = 24,
    GAIN_FRAMES = 70,
    COUNTDOWN_FRAMES = 180,
    ROUND_FRAMES = 90 * 60,
    RESULT_FRAMES = 480
};

#define CREAM GPU_NEUTRAL
#define YELLOW GPU_RGB(144, 112, 40)
#define RED GPU_RGB(144, 56, 44)

Driver drivers[2];

void place_cars(void) {
    place_car(&cars[0], -3330, -700, 0);
    place_car(&cars[1], -3020, -1000, 0);
}

// Drives to the nearest barrel. Where something is in the way it backs off, then goes around.
static Controls drive_by_itself(int number) {
    enum { PATIENCE = 25, BACK_OFF = 45, GO_AROUND = 90 };
    static struct {
        int stood;   // frames without getting on
        int detour;  // frames left of it
        int side;
    } minds[CARS];
    const Car* car = &cars[number];
    const int x = car->x >> 8, z = car->z >> 8;
    int to_x = 0, to_z = 0;
    find_barrel(x, z, &to_x, &to_z);
    const int turn = turn_between(car->heading >> 4, direction_of(to_x - x, to_z - z));
    int* const stood = &minds[number].stood;
    int* const detour = &minds[number].detour;
    *stood = magnitude(car->forward) < 1 << 8 ? *stood + 1 : 0;
    if (*stood > PATIENCE && *detour < GO_AROUND) {
        *stood = 0;
        *detour = BACK_OFF + GO_AROUND;
        minds[number].side = random_number() & 1 ? 200 : -200;
    }
    if (*detour > 0) {
        const int side = minds[number].side;
        if (--*detour >= GO_AROUND) {
            return (Controls){.throttle = -256, .steering = -side};
        }
        return (Controls){.throttle = 200, .steering = *detour > GO_AROUND * 2 / 3 ? side : 0};
    }
    return (Controls){.throttle = magnitude(turn) > 600 ? 110 : 200,
                      .steering = limited(turn, -256, 256)};
}

static void win(Driver* driver, int points) {
    driver->score += points;
    driver->gain = driver->gain_frames ? driver->gain + points : points;
    driver->gain_frames = GAIN_FRAMES;
}

static void count_points(Driver* driver, int barrels, int jumped_frames) {
    for (; barrels > 0; barrels--) {
        win(driver, BARREL_POINTS + driver->row * ROW_POINTS);
        driver->row = minimum(driver->row + 1, LONGEST_ROW);
        driver->row_frames = ROW_FRAMES;
    }
    if (jumped_frames >= JUMP_FRAMES) {
        win(driver, jumped_frames / 4);
    }
    if (driver->row_frames && --driver->row_frames == 0) {
        driver->row = 0;
    }
    if (driver->gain_frames) {
        driver->gain_frames--;
    }
}

static void sound_car(int number, int barrels, int landed) {
    const Car* car = &cars[number];
    const int speed = minimum(magnitude(car->forward), TOP_SPEED);
    const int share = drivers[number].plays ? 2 : 1;  // one hears the rival from afar
    set_engine(number, car->airborne ? 220 : speed / (TOP_SPEED >> 8),
               (1500 + speed / 8) * share / 2);
    if (barrels) {
        play_sound(SOUND_BARREL, 0x2400 * share);
    } else if (landed > 10) {
        play_sound(SOUND_LANDING, 0x1C00 * share);
    } else if (car->bump > 5 << 8) {
        play_sound(SOUND_CRASH, minimum(car->bump, FULL_VOLUME) * share / 2);
    }
}

void move_derby(int throttle, int counts) {
    int jumped[2];
    for (int i = 0; i < CARS; i++) {
        Controls controls = drivers[i].plays ? controls_of(&pads[i]) : drive_by_itself(i);
        controls.throttle = throttle ? controls.throttle : 0;
        const int airborne = cars[i].airborne;
        drive_car(&cars[i], &controls);
        jumped[i] = cars[i].airborne ? 0 : airborne;
    }
    part_cars();
    int barrels[2];
    move_barrels(barrels);
    for (int i = 0; i < CARS; i++) {
        sound_car(i, barrels[i], jumped[i]);
        if (counts) {
            count_points(&drivers[i], barrels[i], jumped[i]);
        }
    }
}

// Follows a car from behind; where it looks lags a little. A low view sees less of the ground, so
// the camera comes down and steps back.
static void follow(int number, int height, Camera* camera) {
    enum { MARGIN = 150 };
    static int yaws[CARS], heights[CARS];
    const Car* car = &cars[number];
    const int whole = height == SCREEN_HEIGHT;
    const int behind = whole ? 730 : 880, above = whole ? 370 : 250;
    yaws[number] += turn_between(yaws[number] >> 4, car->heading >> 4);
    const int yaw = yaws[number] >> 4, edge = YARD_EDGE - MARGIN;
    camera->yaw = yaw;
    camera->pitch = whole ? -130 : -90;
    camera->x = limited((car->x >> 8) - (sine(yaw) * behind >> 12), -edge, edge);
    camera->z = limited((car->z >> 8) - (cosine(yaw) * behind >> 12), -edge, edge);
    // Over a ramp it rises, to see the car behind it.
    const int ground = ground_height(camera->x, camera->z, above) << 8;
    heights[number] += (maximum(car->height, ground) - heights[number]) / 8;
    camera->y = -above - (heights[number] >> 8);
}

void draw_yard(const Camera* camera, int top, int height) {
    begin_view(top, height);
    set_camera(camera, height / 2);
    set_surface_view(height);
    call_on_fast_stack(draw_scenery);
    call_on_fast_stack(draw_solids);
    draw_barrels();
    for (int i = 0; i < CARS; i++) {
        draw_car(i);
    }
}

// The needle turns by three quarters of a circle.
static void draw_speedometer(const Car* car, int x, int y) {
    enum { LENGTH = 20, MIDDLE = 28, LOW = -1536, HIGH = 1536 };
    const int speed = minimum(distance(car->speed_x, car->speed_z), TOP_SPEED);
    const int angle = LOW + speed * ((HIGH - LOW) / 64) / (TOP_SPEED / 64);
    const int across = sine(angle), up = cosine(angle);
    x += MIDDLE;
    y += MIDDLE;
    const int side_x = (up * 3 + 2048) >> 12, side_y = (across * 3 + 2048) >> 12;
    ADD_PACKET(DEPTH_FRONT, 0x20000000 | GPU_RGB(200, 40, 32),
               GPU_XY(x + (across * LENGTH >> 12), y - (up * LENGTH >> 12)),
               GPU_XY(x + side_x, y + side_y), GPU_XY(x - side_x, y - side_y));
    draw_picture(TEXTURE_DIAL, x - MIDDLE, y - MIDDLE, 0, 0, 56, 56, GPU_NEUTRAL);
}

static void draw_gauges(int number, int height) {
    const Driver* driver = &drivers[number];
    const int kmh = distance(cars[number].speed_x, cars[number].speed_z) * 120 / TOP_SPEED;
    draw_number(310, 8, number ? GPU_RGB(80, 116, 150) : YELLOW, driver->score);
    if (driver->gain_frames) {
        draw_number(310, 24 + driver->gain_frames / 8, CREAM, driver->gain);
    }
    if (height == SCREEN_HEIGHT) {
        draw_speedometer(&cars[number], 256, 176);
        draw_number(250, 218, CREAM, kmh);
    } else {
        draw_number(272, 100, CREAM, kmh);
        draw_text(276, 100, CREAM, "KM/H");
    }
}

static void draw_time(int frames_left) {
    const int seconds = (frames_left + 59) / 60;
    const char text[] = {'0' + seconds / 60, ':', '0' + seconds / 10 % 6, '0' + seconds % 10, 0};
    draw_text_centred(8, seconds <= 10 && frames_left % 60 > 30 ? RED : CREAM, text);
}

static void draw_result(void) {
    const int players = drivers[1].plays;
    draw_text_centred(70, YELLOW, "TIME'S UP!");
    for (int i = 0; i < CARS; i++) {
        draw_text(90, 98 + i * 18, i ? GPU_RGB(80, 116, 150) : RED,
                  i == 0 ? "RED CAR" : "BLUE CAR");
        draw_number(230, 98 + i * 18, CREAM, drivers[i].score);
    }
    const int lead = drivers[0].score - drivers[1].score;
    draw_text_centred(144, YELLOW,
                      lead == 0  ? "A DRAW"
                      : lead > 0 ? "RED WINS"
                      : players  ? "BLUE WINS"
                                 : "BLUE WAS FASTER");
}

static void draw_frame(int frames_left, int countdown, const char* name) {
    Camera camera;
    const int players = 1 + drivers[1].plays;
    const int height = SCREEN_HEIGHT / players;
    begin_frame();
    for (int i = 0; i < players; i++) {
        follow(i, height, &camera);
        draw_yard(&camera, i * height, height);
        draw_gauges(i, height);
    }
    begin_view(0, SCREEN_HEIGHT);
    if (players > 1) {
        ADD_PACKET(DEPTH_NEAR, GPU_RECTANGLE | GPU_RGB(30, 24, 30), GPU_XY(0, height - 1),
                   GPU_XY(SCREEN_WIDTH, 2));
    }
    draw_time(frames_left);
    if (countdown) {
        const char text[] = {'1' + (countdown - 1) / 60, 0};
        draw_text_centred(60, YELLOW, text);
        draw_text_centred(36, CREAM, name);
    } else if (frames_left > ROUND_FRAMES - 50) {
        draw_text_centred(60, YELLOW, "GO!");
    }
    if (frames_left == 0) {
        draw_result();
    }
    finish_frame();
}

int play_round(const char* name) {
    for (int i = 0; i < CARS; i++) {
        drivers[i] = (Driver){.plays = drivers[i].plays};
    }
    place_cars();
    for (int countdown = COUNTDOWN_FRAMES; countdown > 0; countdown--) {
        read_pads();
        move_derby(0, 0);
        draw_frame(ROUND_FRAMES, countdown, name);
    }
    for (int left = ROUND_FRAMES; left > 0; left--) {
        read_pads();
        drivers[1].plays |= (pads[1].pressed & PAD_START) != 0;
        move_derby(1, 1);
        draw_frame(left, 0, 0);
    }
    for (int left = RESULT_FRAMES;
         left > 0 && !(left < RESULT_FRAMES - 60 && pads[0].pressed & PAD_START); left--) {
        read_pads();
        move_derby(0, 0);
        draw_frame(0, 0, 0);
    }
    return maximum(drivers[0].score, drivers[1].plays ? drivers[1].score : 0);
}
