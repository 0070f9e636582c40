# The two ways into the title screen, at the addresses that overlays.c counts on. The second lies inside
# of the first.

    .set noreorder

    .section .text.first, "ax"
    .globl overlay
    .type overlay, @function
overlay:                            # void show(void)
    li    $a0, -1
    j     show_title                # void show_after_round(int score)
    nop
    .size overlay, . - overlay
