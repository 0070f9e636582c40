#include "codegen/setup_host.h"

#include <cstdlib>

void psx_game_codegen_forward_if_built(int, char**) {}
void psx_game_codegen_setup_apply(BrannicLauncherCGameInfo*) {}

void psx_game_codegen_relaunch_or_exit(const char*) {
    std::exit(EXIT_FAILURE);
}
