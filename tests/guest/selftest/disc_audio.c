// An audio track and a stream of compressed sound, heard where the sound processor writes down what
// comes from the disc.
#include "selftest.h"

enum {
    SET_POSITION = 0x02,
    PLAY = 0x03,
    PAUSE = 0x09,
    SET_FILTER = 0x0D,
    SET_MODE = 0x0E,
    READ = 0x1B
};
enum { WHERE = 0x11 };
enum { ACKNOWLEDGE = 3 };
enum { STREAM_SOUND = 0x40, FILTERED = 0x08, DOUBLE_SPEED = 0x80 };

// Gives a command and returns the first byte of its answer.
static int command(int number, const uint8_t* parameters, int count) {
    CD_PORT(0) = 1;
    CD_PORT(3) = 0x1F;
    CD_PORT(0) = 0;
    for (int i = 0; i < count; i++) {
        CD_PORT(2) = parameters[i];
    }
    CD_PORT(1) = number;
    CD_PORT(0) = 1;
    while ((CD_PORT(3) & 7) != ACKNOWLEDGE) {
        if (CD_PORT(3) & 7) {
            CD_PORT(3) = 0x1F;  // still about the command before
        }
    }
    const int answer = CD_PORT(1);
    CD_PORT(3) = 0x1F;
    return answer;
}

static uint8_t bcd(int value) {
    return value + value / 10 * 6;
}

// The loudest sample of the left channel that the sound processor has noted lately.
static int loudness(void) {
    static int16_t notes[512];
    read_sound_ram(notes, 0, sizeof notes);
    int loudest = 0;
    for (int i = 0; i < 512; i++) {
        loudest = notes[i] > loudest ? notes[i] : loudest;
    }
    return loudest;
}

static void wait_frames(int count) {
    while (count-- > 0) {
        wait_for_vblank();
    }
}

static bool play_track(void) {
    command(PLAY, (const uint8_t[]){0x02}, 1);
    wait_frames(10);
    EXPECT_EQUAL(command(WHERE, 0, 0), 2);  // the track
    const int heard = loudness();
    command(PAUSE, 0, 0);
    EXPECT_EQUAL(heard, 0x2000);
    return true;
}

static bool play_stream(int sector) {
    const int position = sector + 150;
    const uint8_t place[] = {bcd(position / 4500), bcd(position / 75 % 60), bcd(position % 75)};
    command(SET_FILTER, (const uint8_t[]){1, 0}, 2);
    command(SET_MODE, (const uint8_t[]){STREAM_SOUND | FILTERED}, 1);
    command(SET_POSITION, place, 3);
    command(READ, 0, 0);
    wait_frames(10);
    const int heard = loudness();
    command(PAUSE, 0, 0);
    command(SET_MODE, (const uint8_t[]){0}, 1);
    EXPECT_EQUAL(heard, 0x1000);
    return true;
}

bool test_disc_audio(void) {
    DirectoryEntry stream;
    EXPECT(first_file("cdrom:\\SOUND.XA", &stream) == &stream);
    I_MASK &= ~IRQ_CD;  // the kernel's driver need not look
    start_sound();
    const bool fine = play_track() && play_stream(stream.start);
    wait_frames(4);
    CD_PORT(0) = 1;
    CD_PORT(3) = 0x1F;
    I_STAT = ~IRQ_CD;
    I_MASK |= IRQ_CD;
    return fine;
}
