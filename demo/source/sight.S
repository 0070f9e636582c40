# int in_sight(int left, int right, int depth): whether something between these screen columns, at
# this distance, is worth drawing.
#
# set_sight writes another distance into the instruction, so that it costs no load. game.toml names the
# three tests, for wider pictures and farther sight.

    .set noreorder

    .section .text.sight, "ax"
    .globl in_sight, sight_distance
    .type in_sight, @function
in_sight:
sight_left_edge:
    bltz  $a1, 1f
sight_right_edge:
    slti  $v0, $a0, 320
    beqz  $v0, 1f
    nop
sight_distance:
    jr    $ra
sight_distance_test:
    slti  $v0, $a2, 18000
1:  jr    $ra
    move  $v0, $zero
    .size in_sight, . - in_sight
