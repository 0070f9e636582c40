// A game that has nothing in common with the demonstration game: other serial, other region, other
// addresses. A square moves over the screen while the program keeps reading from its disc, and the
// console prints how far it got.
#include <stdbool.h>

#include "kernel_calls.h"
#include "ports.h"

enum { SECTOR = 2048, SECTORS = 8, PICTURES_BETWEEN_READS = 25 };

static volatile uint32_t pictures;

static void count_picture(void) {
    pictures++;
}

static uint32_t position(int x, int y) {
    return (uint32_t)y << 16 | (uint32_t)x;
}

static void rectangle(int x, int y, int width, int height, uint32_t color) {
    GP0 = 0x60000000 | color;
    GP0 = position(x, y);
    GP0 = position(width, height);
}

static void set_up_display(void) {
    GP1 = 0;
    GP1 = 0x08000009;  // PAL, 320 x 256
    GP1 = 0x06000000 | 0x260 | (0x260 + 320 * 8) << 12;
    GP1 = 0x07000000 | 35 | (35 + 256) << 10;
    GP0 = 0xE1000400;
    GP0 = 0xE3000000;
    GP0 = 0xE4000000 | 319 | 255 << 10;
    GP0 = 0xE5000000;
    GP1 = 0x03000000;
}

// One sector of the file that make_disc.py writes: every byte of sector n is n + 1.
static bool read_sector(int file, int number) {
    static uint8_t data[SECTOR];
    if (seek_file(file, number * SECTOR, 0) < 0 || read_file(file, data, SECTOR) != SECTOR) {
        return false;
    }
    for (int i = 0; i < SECTOR; i++) {
        if (data[i] != number + 1) {
            return false;
        }
    }
    return true;
}

int main(void) {
    static uint8_t pads[2][34];
    set_up_display();
    init_pads(pads[0], sizeof pads[0], pads[1], sizeof pads[1]);
    start_pads();  // from here on pictures are counted, too
    enable_event(open_event(CLASS_TIMER(3), SPEC_COUNTED, EVENT_CALLS, count_picture));
    const int file = open_file("cdrom:\\DATA\\ROADS.BIN;1", OPEN_READ);
    for (uint32_t frame = 0;; frame++) {
        rectangle(0, 0, 320, 256, 0x602000);
        rectangle((int)(frame * 2 % 288), 112, 32, 32, 0x20C0FF);
        if (frame % PICTURES_BETWEEN_READS == 0) {
            const uint32_t reads = frame / PICTURES_BETWEEN_READS;
            print("second game: %d reads %s\n", reads + 1,
                  read_sector(file, (int)(reads % SECTORS)) ? "right" : "WRONG");
        }
        const uint32_t now = pictures;
        while (pictures == now) {
        }
    }
}
