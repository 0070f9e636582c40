// Lowers and raises the internal resolution with the load: measures every frame, asks the
// controller (frontend/picture/dynres_control.h) and has the renderer follow it. Only with
// OpenGL. Emulation thread only.
#pragma once

#include <stddef.h>

// After the renderer and its scale are set, and after every change of them.
void dynres_setup(void);

void dynres_step(void);    // once a frame
void dynres_settle(void);  // the game was interrupted: the next moments say nothing about the load

int psx_dynres_force(int level);  // 0 gives it free again; the level, or -1 while off
void psx_dynres_summary(int* enabled, int* level, int* floor, int* ceiling);  // each may be null
double psx_dynres_load(void);  // of the last moments; 1 is all the time that there is
int psx_dynres_status_json(char* text, size_t size);  // members without braces; the length
