// From power-on to the yard, and then frame after frame.
#include "art.h"
#include "camera.h"
#include "interrupts.h"
#include "kernel_calls.h"
#include "maths.h"
#include "scenery.h"
#include "screen.h"

typedef struct Upload {
    uint16_t x, y, width, height;
    uint32_t pixels[];
} Upload;

static void load_pictures(void) {
    static uint32_t data[0x60000 / 4];
    const int file = open_file("cdrom:\\DATA\\PICTURES.BIN;1", OPEN_READ);
    read_file(file, data, sizeof data);
    close_file(file);
    const Upload* next = (const Upload*)data;
    while (next->width) {
        upload(next->x, next->y, next->width, next->height, next->pixels);
        next = (const Upload*)(next->pixels + next->width * next->height / 2);
    }
}

int main(void) {
    start_screen();
    start_interrupts();
    load_pictures();
    set_sight(18000);
    print("demo: ready\n");
    for (uint32_t frame = 1;; frame++) {
        const int yaw = frame * 4;
        const Camera camera = {-sine(yaw) >> 1, -500, -cosine(yaw) >> 1, yaw, -150};
        begin_frame();
        begin_view(0, SCREEN_HEIGHT);
        set_camera(&camera, SCREEN_HEIGHT / 2);
        draw_scenery(yaw, 62, 0, SCREEN_HEIGHT);
        finish_frame();
        if (frame % 600 == 0) {
            print("demo: frame %d\n", frame);
        }
    }
}
