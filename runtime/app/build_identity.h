// Tells builds of this program apart in logs and reports. Any thread.
#pragma once

#include <string>

constexpr char build_execution_kind[] = "ENHANCED";

// 64 lower-case hexadecimal digits, the same for the same build only.
std::string build_fingerprint();
