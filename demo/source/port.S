# int own_button_name(int button, char* name): what the player reads on his own key for a button of
# the pad, at most 15 letters. The console knows no keys, so nothing is written and the answer is 0.
# The port takes this function's place while somebody plays with the keyboard.

    .set noreorder

    .section .text.port, "ax"
    .globl own_button_name
    .type own_button_name, @function
own_button_name:
    jr    $ra
    move  $v0, $zero
    .size own_button_name, . - own_button_name
