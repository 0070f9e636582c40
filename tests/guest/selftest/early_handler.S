# Runs inside the kernel's exception handler, from the words that it leaves to games: v0, v1, ra and
# k0 are free, and the handler goes on behind those words.

    .set noreorder

    .globl early_handler
    .type early_handler, @function
early_handler:
    lui   $v0, %hi(early_exceptions)
    lw    $v1, %lo(early_exceptions)($v0)
    nop
    addiu $v1, $v1, 1
    sw    $v1, %lo(early_exceptions)($v0)
    li    $v0, 0x282C
    jr    $v0
    nop
    .size early_handler, . - early_handler
