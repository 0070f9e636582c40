// The numbers by which the program recognises code that was compiled for it later. The build writes
// them (tessarune/stage_toolchain.py). PSX_OVERLAY_CODEGEN_HASH is a hash of the recompiler and of
// the headers that generated code includes, so libraries from before a change are never loaded. The
// other two numbers are fixed. Compiles as C11.
#pragma once

#include "overlay_toolchain/include/overlay_codegen_hash.h"
