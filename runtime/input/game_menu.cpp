#include "input/game_menu.h"

const PsxMenuProvider* brannic_ui_psx_menu_provider() {
    return nullptr;
}
