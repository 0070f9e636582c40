// The guest's side of the benchmark: runs the routine that the host asks for.
#include "bench_job.h"
#include "routines.h"

int main(void) {
    static uint32_t (*const routines[])(uint32_t) = BENCH_ROUTINES;
    uint32_t result = 0;
    for (uint32_t round = 0; round < BENCH_JOB->rounds; round++) {
        result += routines[BENCH_JOB->routine](BENCH_JOB->amount);
    }
    BENCH_JOB->result = result;
    return 0;
}
