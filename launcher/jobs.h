// Work that takes minutes: the host does it in callbacks, and one thread at a time runs them while
// the window goes on drawing. Screens show the model's job_... fields. A start does nothing while a
// job runs; what cannot start says why in job_error. Window thread.
#pragma once

#include "launcher/model.h"

// Once a frame: shows the progress, and puts the result in force when a job has ended.
void launcher_model_poll_prepare_disc(LauncherModel& m);

// The player closes the window: a job that can be stopped soon ends, as a failed one. To be called
// until it has.
void launcher_model_stop_job(LauncherModel& m);
bool launcher_model_can_stop_job(const LauncherModel& m);

// Waits for a running job and puts its result in force, before the model ends.
void launcher_model_finish_job(LauncherModel& m);

// Makes the game's sources from the disc, or a usable disc from a dump.
void launcher_model_start_prepare_disc(LauncherModel& m, std::string_view path);
void launcher_model_start_rebuild(LauncherModel& m);
void launcher_model_begin_bios_prepare(LauncherModel& m);

// Two rebuilds that ask first.
void launcher_model_request_pgo_optimize(LauncherModel& m);
void launcher_model_pgo_confirm_accept(LauncherModel& m);
void launcher_model_pgo_confirm_cancel(LauncherModel& m);
void launcher_model_request_fmv_timing_optimize(LauncherModel& m);
void launcher_model_fmv_timing_confirm_accept(LauncherModel& m);
void launcher_model_fmv_timing_confirm_cancel(LauncherModel& m);

// The build tools' step of the first-run setup.
void launcher_model_start_ensure_toolchain(LauncherModel& m);
bool launcher_model_can_advance_toolchain(const LauncherModel& m);
void launcher_model_skip_toolchain_update(LauncherModel& m);
