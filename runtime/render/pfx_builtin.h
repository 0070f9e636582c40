// The post effects that come with the program: chains and their shaders as text. Private to
// render/.
#pragma once

#include <string>
#include <string_view>

std::string pfx_builtin_preset(std::string_view name);  // bloom, fxaa, fxaa_hq; else empty
const char* pfx_builtin_shader(std::string_view name);  // null when there is none
