// Tells builds of this program apart in logs and reports. Any thread.
#pragma once

#include <string>

constexpr char build_execution_kind[] = "ENHANCED";

// The sources' revision and when it was first built here, made by cmake/BuildRevision.cmake.
extern const char build_revision[];

// 64 lower-case hexadecimal digits, the same for the same build only.
std::string build_fingerprint();
