// When the sound processor could next interrupt by itself, so that guest time need not stop at
// every sample while the guest waits for that. Emulation thread only.
#pragma once

#include <stdint.h>

// No sample before this guest cycle raises the interrupt. 0: not known.
uint64_t spu_irq_free_until(void);

void spu_foresee_irq(void);

// A register or sound RAM was written.
void spu_forget_irq_forecast(void);
