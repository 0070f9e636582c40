// Engines, bumps and signals.
#pragma once

typedef struct Sound {
    unsigned short address;  // in the sound processor's memory, in units of 8 bytes
} Sound;

enum { FULL_VOLUME = 0x3FFF };

void start_sound(void);  // lets the disc be heard
void load_sounds(void);

void play_sound(int sound, int volume);

// The motor of a car, always running; `speed` from 0 to 256.
void set_engine(int car, int speed, int volume);
