#include "rounds.h"

#include "barrels.h"
#include "derby.h"
#include "disc.h"
#include "kernel_calls.h"
#include "overlays.h"
#include "scores.h"

void play_rounds(void) {
    Title title;
    load_title(&title);
    load_arrangement(0)(place_barrel);
    place_cars();
    start_music();
    print("demo: ready\n");
    title.show();
    for (int round = 1;; round++) {
        wait_for_saved_score();
        stop_disc();
        const char* name = load_arrangement(round % ARRANGEMENTS)(place_barrel);
        start_music();
        const int score = play_round(name);
        note_score(score);
        title.show_after_round(score);
    }
}
