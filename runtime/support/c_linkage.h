// Marks declarations that C code (generated units, plugins, the launcher records) shares with the
// runtime. The console's modules keep their function declarations between the two.
#pragma once

#ifdef __cplusplus
#define PSX_C_BEGIN extern "C" {
#define PSX_C_END }
#else
#define PSX_C_BEGIN
#define PSX_C_END
#endif
