// Fonts and style of the launcher. Glyphs are drawn at the display's own density, so that text is
// sharp at every scale. Window thread.
#pragma once

#include <imgui.h>

#include <string_view>

#include "frontend/menus/menu_themes.h"

enum class UiFont { BODY, STRONG, CAPTION, TITLE, COUNT };

// Valid until the next ui_build_fonts.
ImFont* ui_font(UiFont font);

// Loads all fonts for a display with `scale` pixels in a logical unit, and takes sizes and colours
// from the theme. Before a frame begins.
void ui_build_fonts(const LauncherTheme& theme, float scale);

// Names can be in any script. What the current font lacks of these words is looked for in the
// system's fonts when ui_build_fonts is next called; until then it is a "?".
void ui_need_letters(std::string_view words);

// Letters or emoji wait for a place among the fonts.
bool ui_fonts_outdated();
