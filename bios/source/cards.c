// Memory-card transfers. A frame of 128 bytes goes byte by byte, each with an interrupt; the data
// bytes take the short way of card_interrupt.S. At most two frames travel between two VBlanks, so
// that the pads are still read in time.
#include "kernel.h"

enum { FRAME_BYTES = 128, FRAMES_PER_BLOCK = 64, TRANSFERS_PER_VBLANK = 2 };

// For card_interrupt.S.
uint8_t* card_stream;
uint32_t card_stream_left;  // interrupts that it still takes; 0: off
uint32_t card_stream_writes;
uint32_t card_stream_checksum;

// What card_status tells.
enum { READY = 0x01, READING = 0x02, WRITING = 0x04, TIMED_OUT = 0x11, BROKEN = 0x21 };

static struct {
    CardJob job;
    int frames_done;
    bool busy;     // a job waits or runs
    bool running;  // one of its frames is under way
    int step;      // the byte whose acknowledgement comes next
    int step_at_vblank;
    int transfers_since_vblank;
    uint32_t result;
    bool started;
    bool new_cards_allowed;
    uint8_t status[2];
    int last_port;
} card;

static InterruptHandler handler;

static int slot(void) {
    return (card.job.port >> 4) & 1;
}

static int frame_number(void) {
    const int index = card.job.first + card.frames_done;
    return card.job.blocks ? card.job.blocks[index / FRAMES_PER_BLOCK] * FRAMES_PER_BLOCK +
                                 index % FRAMES_PER_BLOCK
                           : index;
}

static uint8_t* frame_data(void) {
    return card.job.data + card.frames_done * FRAME_BYTES;
}

static void end_transfer(void) {
    card.running = false;
    card_stream_left = 0;
    serial_deselect();
    I_MASK &= ~IRQ_SERIAL;
}

static void end_job(uint32_t spec) {
    card.busy = false;
    card.new_cards_allowed = false;
    card.result = spec;
    card.last_port = card.job.port;
    card.status[slot()] = spec == SPEC_DONE || spec == SPEC_NEW_CARD ? READY
                          : spec == SPEC_TIMEOUT                     ? TIMED_OUT
                                                                     : BROKEN;
    if (card.job.class) {
        deliver_event(card.job.class, spec);
    }
}

static void begin_frame(void) {
    card.running = true;
    card.step = card.step_at_vblank = 0;
    card.transfers_since_vblank++;
    serial_select(slot());
    I_MASK |= IRQ_SERIAL;
    SIO_DATA = 0x81;
}

void card_begin_transfer(void) {
    card.transfers_since_vblank = 0;
    if (card.busy) {
        begin_frame();
    }
}

// At VBlank. A card that has not answered since the last one is taken for absent.
bool card_transfer_runs(void) {
    if (card.running && card.step == card.step_at_vblank) {
        end_transfer();
        end_job(SPEC_TIMEOUT);
    }
    card.step_at_vblank = card.step;
    return card.running;
}

static void finish_frame(int status) {
    end_transfer();
    if (status != 'G') {
        end_job(SPEC_ERROR);
    } else if (card.job.needs_format && card.frames_done == 0 &&
               (card.job.data[0] != 'M' || card.job.data[1] != 'C')) {
        end_job(SPEC_NEW_CARD);
    } else if (++card.frames_done == card.job.count) {
        end_job(SPEC_DONE);
    } else if (card.transfers_since_vblank < TRANSFERS_PER_VBLANK) {
        begin_frame();
    }
}

static void start_stream(int bytes) {
    const int frame = frame_number();
    card_stream = frame_data();
    card_stream_writes = card.job.writes;
    card_stream_checksum = (frame >> 8) ^ (frame & 0xFF);
    card_stream_left = bytes;
}

// Steps count the bytes sent before the one that is now answered. The data bytes in between count
// as one step: the stream takes them.
static void serve(int verdict) {
    (void)verdict;
    serial_acknowledge();
    const int answer = SIO_DATA;
    const int frame = frame_number();
    const int step = card.step++;
    if (step == 1 && (answer & 8) && !card.new_cards_allowed) {
        end_transfer();
        end_job(SPEC_NEW_CARD);
        return;
    }
    if ((step == 2 && answer != 0x5A) || (step == 3 && answer != 0x5D)) {
        end_transfer();
        end_job(SPEC_ERROR);
        return;
    }
    switch (step) {
        case 0:
            SIO_DATA = card.job.writes ? 'W' : 'R';
            return;
        case 3:
            if (card.job.count == 0) {  // only the flag byte was wanted
                end_transfer();
                end_job(SPEC_DONE);
                return;
            }
            SIO_DATA = frame >> 8;
            return;
        case 4:
            SIO_DATA = frame & 0xFF;
            return;
        case 5:
            if (card.job.writes) {
                start_stream(FRAME_BYTES - 1);
                const uint8_t first = *card_stream++;
                card_stream_checksum ^= first;
                SIO_DATA = first;
                return;
            }
            break;
        case 6:
            if (card.job.writes) {
                SIO_DATA = card_stream_checksum;
                return;
            }
            break;
        case 9:
            if (card.job.writes) {
                finish_frame(serial_exchange(0));
                return;
            }
            start_stream(FRAME_BYTES);
            break;
        case 10:
            finish_frame(answer == (int)(card_stream_checksum & 0xFF) ? serial_exchange(0) : 0);
            return;
    }
    SIO_DATA = 0;
}

static int is_mine(void) {
    return (pending_interrupts & IRQ_SERIAL) && card.running;
}

// True when the job was taken; one is served at a time, and none before start_cards.
bool card_start(const CardJob* job) {
    const uint32_t sr = interrupts_off();
    const bool free = card.started && !card.busy;
    if (free) {
        card.job = *job;
        card.frames_done = 0;
        card.busy = true;
        card.status[slot()] = job->writes ? WRITING : READING;
    }
    interrupts_restore(sr);
    return free;
}

// The event spec with which the job ended.
uint32_t card_wait(void) {
    while (*(volatile bool*)&card.busy) {
    }
    return card.result;
}

int init_cards(int with_pads) {
    (void)with_pads;
    card.busy = card.running = false;
    card.status[0] = card.status[1] = READY;
    return 1;
}

int start_cards(void) {
    card.started = true;
    handler.handle = serve;
    handler.is_mine = is_mine;
    enqueue_handler(2, &handler);
    serial_start();
    return 1;
}

int stop_cards(void) {
    card.started = false;
    dequeue_handler(2, &handler);
    return 1;
}

static int transfer_sector(int port, int sector, uint8_t* data, bool writes) {
    if (sector < 0 || sector >= 1024) {
        return 0;
    }
    const CardJob job = {.port = port,
                         .first = sector,
                         .count = 1,
                         .data = data,
                         .writes = writes,
                         .class = CLASS_CARD_DRIVER};
    return card_start(&job);
}

int read_card_sector(int port, int sector, void* to) {
    return transfer_sector(port, sector, to, false);
}

int write_card_sector(int port, int sector, const void* from) {
    return transfer_sector(port, sector, (uint8_t*)from, true);
}

static int ask_card(int port, uint32_t class) {
    const CardJob job = {.port = port, .class = class};
    return card_start(&job);
}

int card_info(int port) {
    return ask_card(port, CLASS_CARD_FILES);
}

int card_driver_info(int port) {
    return ask_card(port, CLASS_CARD_DRIVER);
}

void allow_new_card(void) {
    card.new_cards_allowed = true;
}

int card_status(int port) {
    return card.status[(port >> 4) & 1];
}

int wait_card_status(int port) {
    card_wait();
    return card_status(port);
}

int card_event_port(void) {
    return card.last_port;
}
