// The menu model drawn with Dear ImGui, inside the caller's frame and with its fonts. The owner of
// the model holds its lock.
#pragma once

struct BrannicRuntimeUi;

void brannic_runtime_ui_render_imgui(BrannicRuntimeUi* ui);
