// The menu that this console's launcher library draws over the game. Main thread.
#pragma once

#include "support/c_linkage.h"

struct PsxMenuProvider;  // frontend/menus/menu_host.h

PSX_C_BEGIN

// Null: there is none.
const PsxMenuProvider* brannic_ui_psx_menu_provider(void);

PSX_C_END
