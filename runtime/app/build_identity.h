// Tells builds of this program apart in logs and reports. Any thread.
#pragma once

#include <string>

constexpr char BUILD_EXECUTION_KIND[] = "ENHANCED";

// The sources' revision and when it was first built here, made by cmake/BuildRevision.cmake.
extern const char BUILD_REVISION[];

// 64 lower-case hexadecimal digits, the same for the same build only.
std::string build_fingerprint();
