// Fonts and style of the launcher. Glyphs are drawn at the display's own density, so that text is
// sharp at every scale. Window thread.
#pragma once

#include <imgui.h>

#include "frontend/menus/menu_themes.h"

enum class UiFont { BODY, STRONG, CAPTION, TITLE, COUNT };

// Valid until the next ui_build_fonts.
ImFont* ui_font(UiFont font);

// Loads all fonts for a display with `scale` pixels in a logical unit, and takes sizes and colours
// from the theme. Before a frame begins.
void ui_build_fonts(const LauncherTheme& theme, float scale);
