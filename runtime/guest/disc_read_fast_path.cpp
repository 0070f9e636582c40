#include "guest/disc_read_fast_path.h"

OpenBiosReadJobs g_psx_openbios_read_jobs;

void OpenBIOS_func_1FC03A78(CPUState* cpu) {
    psx_lle_OpenBIOS_func_1FC03A78(cpu);
}
