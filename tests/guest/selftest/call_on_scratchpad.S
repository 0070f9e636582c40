# uint32_t call_on_scratchpad(code, argument) calls code(argument) with its stack in the scratchpad.
# The caller's sp and ra are kept at the stack's top, at 0x1F8003E8.

    .set noreorder

    .globl call_on_scratchpad
    .type call_on_scratchpad, @function
call_on_scratchpad:
    lui   $t0, 0x1F80
    ori   $t0, $t0, 0x03E8
    sw    $sp, 0($t0)
    sw    $ra, 4($t0)
    addiu $sp, $t0, -16
    move  $t1, $a0
    jalr  $t1
    move  $a0, $a1
    lui   $t0, 0x1F80
    ori   $t0, $t0, 0x03E8
    lw    $sp, 0($t0)
    lw    $ra, 4($t0)
    nop
    jr    $ra
    nop
    .size call_on_scratchpad, . - call_on_scratchpad
