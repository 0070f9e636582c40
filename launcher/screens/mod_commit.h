// Puts the player's choice of mods in force before the game starts. Most hosts do it at once. A
// host for which it may take long offers to prepare it: that runs on a thread of its own, begins
// while the player still looks around, and keeps the pages away until it has ended. Window thread.
#pragma once

#include "launcher/model.h"

enum class ModCommit { READY, WAITS, FAILED };  // WAITS: the game starts when the job has ended

// What Play does. After a failure mod_status tells why.
ModCommit mod_commit_play(LauncherModel& m);

// At once, whatever the host offers. False: the game cannot start, and mod_status says why.
bool mod_commit_launch(LauncherModel& m);

// Everything is ready: the game starts, or the player is asked first whether to play without the
// mods that are at fault.
void mod_commit_start_game(LauncherModel& m);

// ---- For the window's loop ----

bool mod_commit_busy();

// Before a frame: takes the result of a job that has ended. Play goes on then, unless the window
// closes.
void mod_commit_poll(LauncherModel& m, bool closing);

// After a frame of the pages: begins to prepare when the selection or the disc has changed.
void mod_commit_prepare(LauncherModel& m);

// After every frame: a job that was asked for begins.
void mod_commit_start();

void draw_mod_commit(bool closing);  // in place of the pages
void mod_commit_end();               // cancels and waits; nothing is remembered
