#include "sound.h"

#include "art.h"
#include "car.h"
#include "kernel_calls.h"
#include "maths.h"
#include "overlays.h"
#include "ports.h"

enum {
    SOUND_MEMORY = 0x1010,  // address of the first sound, as in art/c_tables.py
    BLOCK_WORDS = 16,
    PITCH = 0x800,            // 22050 Hz
    FIRST_FREE_VOICE = CARS,  // the voices before it play the engines
    VOICES = 24
};

enum { RUNNING = SPU_ON | SPU_CD_SOUND };

static void start_voice(int voice, int sound, int pitch, int volume) {
    SPU(16 * voice + SPU_LEFT) = SPU(16 * voice + SPU_RIGHT) = volume;
    SPU(16 * voice + SPU_PITCH) = pitch;
    SPU(16 * voice + SPU_START) = sounds[sound].address;
    SPU(16 * voice + SPU_ENVELOPE) = 0x000F;  // full volume immediately, without fading
    SPU(16 * voice + SPU_ENVELOPE + 2) = 0x0000;
    SPU(SPU_KEY_ON + 2 * (voice >> 4)) = 1 << (voice & 15);
}

void start_sound(void) {
    SPU(SPU_CONTROL) = RUNNING;
    SPU(SPU_MAIN_VOLUME) = SPU(SPU_MAIN_VOLUME + 2) = FULL_VOLUME;
    SPU(SPU_CD_VOLUME) = SPU(SPU_CD_VOLUME + 2) = 0x5000;
}

void load_sounds(void) {
    const int size = read_disc_file("cdrom:\\DATA\\SOUNDS.BIN;1", work_memory, sizeof work_memory);

    SPU(SPU_TRANSFER_MODE) = 4;  // the normal mode, which stores every word once
    SPU(SPU_TRANSFER_ADDRESS) = SOUND_MEMORY / 8;
    SPU(SPU_CONTROL) = RUNNING | SPU_DMA_WRITE;
    DMA_ENABLE |= DMA_CHANNEL(DMA_SPU);
    DMA_ADDRESS(DMA_SPU) = RAM_OFFSET(work_memory);
    DMA_BLOCKS(DMA_SPU) = size / (4 * BLOCK_WORDS) << 16 | BLOCK_WORDS;
    DMA_CONTROL(DMA_SPU) = DMA_START | DMA_IN_BLOCKS | DMA_FROM_RAM;
    while (DMA_CONTROL(DMA_SPU) & DMA_BUSY) {
    }
    SPU(SPU_CONTROL) = RUNNING;

    for (int car = 0; car < CARS; car++) {
        start_voice(car, SOUND_ENGINE, PITCH / 2, 0);
    }
}

void play_sound(int sound, int volume) {
    static int next;
    start_voice(FIRST_FREE_VOICE + next, sound, PITCH, volume);
    next = (next + 1) % (VOICES - FIRST_FREE_VOICE);
}

void set_engine(int car, int speed, int volume) {
    SPU(16 * car + SPU_PITCH) = PITCH * 5 / 8 + (PITCH * 3 / 2 * speed >> 8);
    SPU(16 * car + SPU_LEFT) = SPU(16 * car + SPU_RIGHT) = volume;
}
