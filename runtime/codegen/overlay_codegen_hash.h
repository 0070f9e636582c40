// By which numbers the program and code that is compiled later know each other. The build makes
// them of the recompiler and of the headers that generated code includes
// (tessarune/stage_toolchain.py), so that libraries from before a change are never looked at.
// Compiles as C11.
#pragma once

#include "overlay_toolchain/include/overlay_codegen_hash.h"
