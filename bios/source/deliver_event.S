# void deliver_event(class, spec): marks every enabled event that matches, or calls its handler.
# In assembler because the runtime must know the address to which handlers return.

    .set noreorder
    .text
    .globl deliver_event
    .type deliver_event, @function
deliver_event:
    addiu $sp, $sp, -40
    sw    $ra, 36($sp)
    sw    $s3, 32($sp)
    sw    $s2, 28($sp)
    sw    $s1, 24($sp)
    sw    $s0, 20($sp)
    lw    $s0, 0x120($zero)
    lw    $s1, 0x124($zero)
    move  $s2, $a0
    move  $s3, $a1
    addu  $s1, $s1, $s0             # the end
    li    $t1, 0x2000
1:  lw    $t0, 4($s0)               # most are free, and there may be many
    addiu $s0, $s0, 28
    bne   $t0, $t1, 3f              # enabled?
    nop
    lw    $t0, -28($s0)
    lw    $t2, -20($s0)
    bne   $t0, $s2, 3f
    lw    $t3, -16($s0)             # to be called, or marked?
    bne   $t2, $s3, 3f
    li    $t0, 0x1000
    beq   $t3, $t0, 2f
    li    $t0, 0x4000
    bne   $t3, $t1, 3f
    nop
    b     3f
    sw    $t0, -24($s0)
2:  lw    $t0, -12($s0)
    nop
    beqz  $t0, 3f
    nop
    jalr  $t0
    nop
    .globl deliver_event_return
deliver_event_return:
    li    $t1, 0x2000
3:  bne   $s0, $s1, 1b
    nop
    lw    $ra, 36($sp)
    lw    $s3, 32($sp)
    lw    $s2, 28($sp)
    lw    $s1, 24($sp)
    lw    $s0, 20($sp)
    jr    $ra
    addiu $sp, $sp, 40
    .size deliver_event, . - deliver_event
