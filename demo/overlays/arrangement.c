// One way to set up the barrels. The disc maker builds this file once for each row of its table,
// which gives the name, and for barrel n: its angle and its distance from the middle of the yard.
#include "barrels.h"
#include "maths.h"
#include "overlays.h"

__attribute__((section(".text.first"))) const char* overlay(void (*place)(int, int, int)) {
    for (int n = 0; n < BARRELS; n++) {
        const int angle = ANGLE, away = AWAY;
        place(n, away * sine(angle) >> 12, away * cosine(angle) >> 12);
    }
    return NAME;
}
