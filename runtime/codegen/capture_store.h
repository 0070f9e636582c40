// What automatic captures share with those of code that is about to be overwritten. Emulation
// thread only.
#pragma once

#include "codegen/capture_file.h"

// Whether captures are on and the game's own code has begun: what ran before belongs to the BIOS.
bool capture_is_active();

// Leaves a snapshot to the writer, which tries until it is on the disk. False when the writer is
// behind with too many, or cannot run; the snapshot is then still the caller's.
bool preserve_snapshot(CaptureSnapshot& snapshot);
