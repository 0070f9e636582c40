#include "debug/launch_timing.h"

namespace TessaruneV4 {

// No step is recorded yet.

HostLaunchTimingScope::HostLaunchTimingScope(HostLaunchStage, const char*, const char*) {}
HostLaunchTimingScope::~HostLaunchTimingScope() {}
void HostLaunchTimingScope::mark_ok() {}

}  // namespace TessaruneV4
