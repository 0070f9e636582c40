// The course of the game: title, round, title...
#pragma once

void play_rounds(void) __attribute__((noreturn));
