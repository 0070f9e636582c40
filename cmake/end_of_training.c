// Part of programs that are built for training (AZUZIRA_PROFILE=generate): the recompiler's rebuild
// command ends the training with this signal, and the program writes what was learned.
#include <signal.h>
#include <unistd.h>

void __gcov_dump(void);

static void end_training(int signal_number) {
    (void)signal_number;
    __gcov_dump();
    _exit(0);
}

__attribute__((constructor)) static void await_end(void) {
    signal(SIGUSR2, end_training);
}
