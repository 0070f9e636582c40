#include "overlays.h"

#include "kernel_calls.h"

#define TITLE_ADDRESS 0x80010000u
#define MOVIE_ADDRESS 0x801C0000u
#define ARRANGEMENT_ADDRESS 0x801F2000u

uint32_t work_memory[0x60000 / 4];

int read_disc_file(const char* name, void* to, int capacity) {
    int size = -1;
    while (size <= 0) {
        const int file = open_file(name, OPEN_READ);
        if (file >= 0) {
            size = read_file(file, to, capacity);
            close_file(file);
        }
    }
    return size;
}

static void load(const char* name, uint32_t address) {
    enum { MAX_BYTES = 0x20000 };
    read_disc_file(name, (void*)address, MAX_BYTES);
    flush_cache();
}

Arrangement* load_arrangement(int number) {
    char name[] = "cdrom:\\PARTS\\BARRELS0.OVL;1";
    name[20] = number < 10 ? '0' + number : 'A' + number - 10;
    load(name, ARRANGEMENT_ADDRESS);
    return (Arrangement*)ARRANGEMENT_ADDRESS;
}

Movie* load_movie(void) {
    load("cdrom:\\PARTS\\FILM.OVL;1", MOVIE_ADDRESS);
    return (Movie*)MOVIE_ADDRESS;
}

void load_title(Title* title) {
    load("cdrom:\\PARTS\\TITLE.OVL;1", TITLE_ADDRESS);
    // overlays/title_begin.S has both entry points.
    title->show = (void (*)(void))TITLE_ADDRESS;
    title->show_after_round = (void (*)(int))(TITLE_ADDRESS + 4);
}
