// The tin cars: how they drive, bump and jump, and what they look like.
#pragma once

#include <stdint.h>

enum { CARS = 2 };

// What a driver wants.
typedef struct Controls {
    int throttle;  // -256 to 256; below 0 brakes, then drives backwards
    int steering;  // -256 to 256, to the right
    int handbrake;
} Controls;

// Lengths have 8 binary places, times are frames.
typedef struct Car {
    int x, z;
    int height;  // above the ground's level
    int speed_x, speed_z, climb;
    int forward, sideways;  // the same speed as the driver feels it
    int heading;            // 1/16 of the yard's angles
    int steering;
    int pitch, roll;
    int wheels;  // how far they have turned
    int airborne;
    int bump;  // how hard it hit something in this frame
} Car;

extern Car cars[CARS];

void place_car(Car* car, int x, int z, int heading);
void drive_car(Car* car, const Controls* controls);
void part_cars(void);  // after both have driven
void draw_car(int number);

enum { TOP_SPEED = 46 << 8 };
