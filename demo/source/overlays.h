// Parts of the game that are loaded from the disc over each other, each at the address for its
// kind.
#pragma once

#include <stdint.h>

// For everything that comes from the disc and does not stay: pictures, sounds, frames of film.
extern uint32_t work_memory[0x60000 / 4];

// Returns the file's size, as soon as the drive is closed and its disc holds the file.
int read_disc_file(const char* name, void* to, int room);

// Places barrels: calls `place` with number and position. Returns the arrangement's name.
typedef const char* Arrangement(void (*place)(int number, int x, int z));
enum { ARRANGEMENTS = 11, ARRANGEMENT_SIZE = 2048 };
Arrangement* load_arrangement(int number);

// The opening film. Ends early when START is pressed; its last picture stays on the screen.
typedef void Film(void);
Film* load_film(void);

// The title screen takes the place of the code that started the game. It has two ways in: with the
// scores of the last round, and without. Both return when START is pressed.
typedef struct Title {
    void (*show)(void);
    void (*show_after_round)(int score);
} Title;
void load_title(Title* title);
