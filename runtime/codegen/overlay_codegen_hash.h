// What generated overlay code relies on, as one number: records of the CPU, meaning of the calls,
// shape of the functions. Libraries lie in a folder that carries it, so those of another program
// are never looked at. Give it another value whenever such code has to be compiled again.
// Tools read this file as text. Compiles as C11.
#pragma once

#define PSX_OVERLAY_CODEGEN_VERSION 18
#define PSX_OVERLAY_CODEGEN_HASH 0xE060FA62u
#define PSX_OVERLAY_CODEGEN_FLAVOR 0
