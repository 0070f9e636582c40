// The BIOS runs as generated code like the game. A backend is one set of that code together with
// the facts of the ROM image it was made from: one is compiled in, loadable modules add others.
// Start-up activates one before the ROM is loaded; everything later reads the active copies below.
// Main thread only. Generated BIOS units and modules include this file.
#pragma once

#include <stdint.h>

#include "guest/cpu_state.h"
#include "support/c_linkage.h"

PSX_C_BEGIN

// The facts of one ROM image. An address of 0 means that the image offers no such place.
typedef struct PsxBiosImage {
    uint32_t kbless_ram_lo;  // resident kernel in RAM, physical; the end is exclusive
    uint32_t kbless_ram_hi;
    uint32_t kbless_rom_off;     // where the ROM keeps the copy that reset code puts there
    uint32_t shell_entry_phys;   // the start-up intro
    uint32_t deliver_event_ret;  // where event handlers return to inside DeliverEvent
    uint32_t size;               // bytes
    uint32_t crc32;              // of the whole file
    uint32_t image_wordsum;      // wrapping sum of its little-endian words
    const char* sha256;          // 64 lower-case hexadecimal digits
    const char* image_id;
    uint32_t bundled;  // 1: ships with the program, used when the player chooses none
} PsxBiosImage;

// One address of the resident kernel at which the dispatch table has code, and the whole function
// around it. Physical RAM addresses; rows ascend by entry without doubles.
typedef struct PsxBiosKernelBody {
    uint32_t entry;
    uint32_t body_start;
    uint32_t body_end;  // exclusive
} PsxBiosKernelBody;

// Kernel bytes that games rewrite at run time; generated code looks at them before it runs on.
typedef struct PsxBiosKernelPatchRange {
    uint32_t start;
    uint32_t end;  // exclusive
} PsxBiosKernelPatchRange;

typedef struct PsxBiosBackend {
    const PsxBiosImage* image;
    void (*dispatch)(CPUState* cpu, uint32_t pc);
    void (*dispatch_call)(CPUState* cpu, uint32_t pc, uint32_t ret);
    const PsxBiosKernelBody* kernel_bodies;
    uint32_t kernel_body_count;
    const PsxBiosKernelPatchRange* kernel_patch_ranges;
    uint32_t kernel_patch_range_count;
} PsxBiosBackend;

// The backends compiled into this program, from the generated BIOS unit. Entries may be null.
extern const PsxBiosBackend* const psx_bios_builtin_registry[];
extern const uint32_t psx_bios_builtin_registry_count;

#define PSX_BIOS_MAX_BACKENDS 8

// Built-in backends first, then modules in the order of their loading.
extern const PsxBiosBackend* psx_bios_registry[PSX_BIOS_MAX_BACKENDS];
extern uint32_t psx_bios_registry_count;

// The active backend, null before the first activation, and copies of what it describes.
extern const PsxBiosBackend* psx_bios_active;
extern PsxBiosImage psx_bios_image;
extern const PsxBiosKernelBody* psx_bios_kernel_bodies;
extern uint32_t psx_bios_kernel_body_count;
extern const PsxBiosKernelPatchRange* psx_bios_kernel_patch_ranges;
extern uint32_t psx_bios_kernel_patch_range_count;

// Adds a backend, which must live as long as the process. 1 also when it is there already; 0 when
// it lacks an image or all places are taken.
int psx_bios_register(const PsxBiosBackend* backend);

// The number of registered backends.
uint32_t psx_bios_registry_seeded_count(void);

// The first backend with this image id, letter for letter; null when there is none.
const PsxBiosBackend* psx_bios_find(const char* image_id);

// The backend of the image that ships with the program; null when there is none.
const PsxBiosBackend* psx_bios_bundled(void);

// 1 when the player has a backend to choose besides the bundled one.
int psx_bios_has_selectable(void);

// Makes the backend the one that everybody uses and switches all high-level BIOS hooks off. 0 and
// no change for a null backend or one without image. Neither loads the ROM nor touches guest RAM.
int psx_bios_activate(const PsxBiosBackend* backend);

// Run guest code through the active backend's dispatch loop; without one they do nothing.
// The second form returns when the guest comes back to `ret` with the stack pointer it has now.
void psx_dispatch(CPUState* cpu, uint32_t pc);
void psx_dispatch_call(CPUState* cpu, uint32_t pc, uint32_t ret);

// The retail images that a module can be built for.
typedef struct PsxKnownBiosImage {
    const char* stem;      // names module files and generated sources
    const char* model_id;  // for the player
    uint32_t crc32;
    uint32_t size;
} PsxKnownBiosImage;

#define PSX_KNOWN_BIOS_IMAGE_COUNT 4
extern const PsxKnownBiosImage psx_known_bios_images[PSX_KNOWN_BIOS_IMAGE_COUNT];

PSX_C_END
