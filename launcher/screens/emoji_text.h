// Emoji in ImGui's texts. Its letters end at U+FFFF, so every emoji that was shown gets a letter of
// its own for private use, whose glyph is the coloured picture. The widgets do this for all texts.
// Window thread.
#pragma once

#include <imgui.h>

#include <string>
#include <string_view>

// The text with the letters of its emoji. An emoji without a picture stays as it is.
std::string emoji_display(std::string_view text);

// The other way round, for what was typed into a field.
std::string emoji_restore(std::string_view text);

// Keeps a text field in the form that is displayed while the player types. `UserData` points to the
// most bytes (size_t) that its text may have. For the events "edit" and "always".
int emoji_input_callback(ImGuiInputTextCallbackData* data);

// The player has typed this. ImGui takes no letters for private use from a keyboard, so that words
// with emoji wait here for the callback of the field that is being edited.
void emoji_type(const std::string& words);
void emoji_forget_typed();  // no field took them in this frame

// ---- For ui_build_fonts ----

bool emoji_atlas_dirty();  // new emoji wait for their place among the fonts

// Before the atlas is built: asks for places for pictures of this height.
void emoji_reserve(ImFontAtlas& atlas, int height);
// Afterwards: draws them, and gives every font its letters.
void emoji_place(ImFontAtlas& atlas);
