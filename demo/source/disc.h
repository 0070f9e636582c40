// The drive itself: music from an audio track, and streams of film. Files go through the kernel,
// which takes the drive while it reads one; the music must be started again afterwards.
#pragma once

#include <stdint.h>

void start_music(void);  // from its beginning, again and again
void stop_disc(void);    // returns when the drive rests

// Streams sectors from a place on the disc at double speed, with their sound played at once. The
// function gets each sector of data from the drive's interrupt: it must take it with take_sector.
void start_stream(uint32_t sector, void (*receive)(void));
void take_sector(void* to, int words);

void serve_disc(void);  // for the interrupt handler
