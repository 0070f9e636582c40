# int columns_in_sight(int x, int last, const int* edge) returns the number of columns from `x` to `last`
# that are on the screen, plus 0x10000 and *edge, which are bounds that widescreen also changes.
# tests/guest_runner/translated_code.cpp calls it. It is at the start of the program, so that its addresses
# are known: the CMakeLists.txt there lists those of the instructions that test for the edges of the screen.

        .set    noreorder
        .section .text.first, "ax"
        .globl  columns_in_sight
        .type   columns_in_sight, @function
columns_in_sight:
        move    $v0, $zero
1:      bltz    $a0, 2f                 # 0x80010004
        slti    $t0, $a0, 320           # 0x80010008
        beqz    $t0, 2f
        nop
        addiu   $v0, $v0, 1
2:      bne     $a0, $a1, 1b
        addiu   $a0, $a0, 1
        lui     $t1, 1
        addiu   $t1, $t1, 0             # 0x80010024
        addu    $v0, $v0, $t1
        lw      $t1, 0($a2)             # 0x8001002C
        jr      $ra
        addu    $v0, $v0, $t1
        .size columns_in_sight, . - columns_in_sight
