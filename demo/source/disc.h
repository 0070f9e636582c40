// The drive itself: music from an audio track, and streams of film. Files go through the kernel,
// which takes the drive while it reads one; the music must be started again afterwards.
#pragma once

#include <stdint.h>

void start_music(void);  // from its beginning, again and again
void stop_disc(void);    // returns when the drive rests

// Streams sectors from a place on the disc at double speed, with their sound played at once.
// `receive` is called from the drive's interrupt for each sector of data, which it opens and takes
// word by word.
void start_stream(uint32_t sector, void (*receive)(void));
void open_sector(void);
void take_words(void* to, int words);

void serve_disc(void);  // for the interrupt handler
