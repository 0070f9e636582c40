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
    place_cars();
    load_arrangement(0)(place_barrel);
    start_music();
    print("demo: ready\n");  // tests wait for this line
    title.show();
    for (int round = 1;; round++) {
        wait_for_saved_score();
        stop_disc();
        place_cars();
        const char* name = load_arrangement(round % ARRANGEMENTS)(place_barrel);
        start_music();
        const int score = play_round(name);
        note_score(score);
        title.show_after_round(score);
    }
}
