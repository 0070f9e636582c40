// The report on the last run, psx_last_run_report.json in the working directory: how the program
// ended, and what guest and host were doing. debug/hooks.h tells who else writes it.
#pragma once

#include <atomic>

// A signal handler leaves out the members that only ordinary code can make.
enum class ReportFrom { PROGRAM, SIGNAL_HANDLER };

void write_run_report(const char* reason, ReportFrom from);

// Why the program cannot go on; null while it can. The first reason is the one that counts.
extern std::atomic<const char*> g_psx_fatal_reason;

// A JSON file in the working directory with everything known about a run that is dead: counters of
// the devices, registers, memory around them. Written once, after a fatal fault. Signal handlers
// may call this; debug/hooks.h names the back end for it.
void freeze_heartbeat_fatal_dump();
