// The menu model drawn with Dear ImGui, inside the caller's frame and with its fonts. The owner of
// the model holds its lock.
#pragma once

#include "support/c_linkage.h"

struct BrannicRuntimeUi;

PSX_C_BEGIN

void brannic_runtime_ui_render_imgui(BrannicRuntimeUi* ui);

PSX_C_END
