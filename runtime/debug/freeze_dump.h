// A JSON file in the working directory with everything known about a run that is dead: counters of
// the devices, registers, memory around them. Written once, after a fatal fault. Signal handlers
// may call this; debug/hooks.h names the back end for it.
#pragma once

void freeze_heartbeat_fatal_dump();
