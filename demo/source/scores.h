// The best score, kept on the memory card in the first slot.
#pragma once

extern int best_score;

void load_best_score(void);
void note_score(int score);       // a better one is saved while the game goes on
void wait_for_saved_score(void);  // before anything else is asked of the kernel's files
