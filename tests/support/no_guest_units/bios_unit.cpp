// What the generated BIOS unit defines, for programs without one.
#include "guest/bios_backends.h"
#include "guest/disc_read_fast_path.h"

const PsxBiosBackend* const psx_bios_builtin_registry[] = {nullptr};
const uint32_t psx_bios_builtin_registry_count = 1;

// Without generated code there is nothing to resume: the call ends.
void psx_lle_OpenBIOS_func_1FC03A78(CPUState* cpu) {
    cpu->pc = 0;
}
