// The launcher's own controls and layout, on top of Dear ImGui 1.86: panels as tall as what stands
// in them, delayed tooltips, links, progress without a figure, dialogs. Screens use these and plain
// ImGui calls; colours come from g_th. Inside a frame, window thread.
#pragma once

#include <imgui.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "frontend/menus/menu_themes.h"

extern const LauncherTheme* g_th;  // set while the window is open

using Contents = std::function<void()>;

inline ImVec4 color(const ThemeColor& c, float alpha = 1) {
    return {c.r, c.g, c.b, c.a * alpha};
}
inline ImU32 packed(const ThemeColor& c, float alpha = 1) {
    return ImGui::ColorConvertFloat4ToU32(color(c, alpha));
}

// ---- Frames ----

// A picture that changes without input asks for its next frame within this time.
void ui_wake_within(double seconds);
double ui_take_wake_time();  // seconds until then; a long time when nobody asked

// True once, in the frame in which Escape, Backspace or the gamepad's button for it goes back. Text
// fields, lists and captures keep their keys to themselves.
bool ui_back_pressed();

// ---- Layout ----

void gap(float height);
float content_width();
float column_gap();

// Draws `contents` into a column of that width and returns its lower edge. The cursor stays where
// it was.
float column(ImVec2 position, float width, const Contents& contents);

// A bordered panel over the whole width. It grows with its contents and is at least `min_height`
// tall. Gamepad and arrow keys pass its border. Returns the height that the contents need.
float card(const char* id, const Contents& contents, float min_height = 0);

// The next control stands beside the last one if it has room there.
void same_line_for(float width);

// Moves the cursor so that a control of this width ends at the right edge.
void align_right(float width);

// ---- Text ----

void text(const ThemeColor& color, std::string_view words);
void text_wrapped(const ThemeColor& color, std::string_view words, float width = 0);  // 0: all
float wrapped_height(std::string_view words, float width);
float text_width(std::string_view words);
void eyebrow_tracked(std::string_view words);                 // the caption of a panel
void heading(std::string_view words);                         // of a step of the set-up
void section_title(std::string_view words);                   // of a part of a panel
std::string elide_left(std::string_view words, float width);  // keeps the end: for paths
std::string elide_right(std::string_view words, float width);

// Opens the address in the player's browser.
void url_link(const char* label, const char* address);

// A mark of one line's height: a tick or a cross.
void state_mark(bool ok);

// ---- Tooltips of the last item. They also show for what is disabled, and for what the gamepad or
// the arrow keys have chosen ----

enum class Tip { AT_ONCE, DELAYED };
void tooltip(std::string_view words, Tip when = Tip::DELAYED);

// ---- Controls ----

enum class Look { NORMAL, CHOSEN, PRIMARY, DANGER, QUIET };
bool button(const char* label, ImVec2 size = {0, 0}, Look look = Look::NORMAL, bool enabled = true);

// A button that shows a binding: lit while it listens, its text in this colour.
bool key_button(const char* label, ImVec2 size, bool listens, const ThemeColor& ink);

// The one button that leads on: glowing, with an arrow if wanted.
bool neon_cta(const char* id, const char* label, ImVec2 size, bool enabled, bool arrow);

// True when it was clicked. A label wraps where the row ends; one that begins with "##" is an ID.
bool checkbox(const char* label, bool on);

// A list that opens; `items` draws choices with `choice`.
void combo(const char* id, std::string_view shown, float width, const Contents& items,
           std::string_view uncut = {});  // behind what is shown, however long that is
bool choice(std::string_view label, bool chosen, bool enabled = true);

// A line that hides and shows the rows below it. True while they show.
bool list_heading(std::string_view label);

// A choice in a pane. Words that don't fit are cut, and whole in the tooltip.
bool list_row(std::string_view label, const ThemeColor& ink, bool chosen);

// A slider with its value beside it, unless the format is empty. True while the player moves it.
bool slider(const char* id, int& value, int low, int high, float width, const char* format);
bool slider(const char* id, float& value, float low, float high, float width, const char* format);

// A line of text that the player edits. True as `report` says.
enum class Report { EVERY_CHANGE, ENTER };
enum class Letters { ANY, DIGITS, HIDDEN };
struct FieldRules {
    const char* hint = "";  // shown while it is empty
    Report report = Report::EVERY_CHANGE;
    size_t most_bytes = SIZE_MAX;
    Letters letters = Letters::ANY;
};
bool text_field(const char* id, std::string& words, float width, const FieldRules& rules = {});

// A negative fraction: the end is not known.
void progress_bar(float fraction, float height);

// ---- Dialogs ----

// A question over the window, as long as `open` holds. False while it does not show: another one
// may stand there first. What can't wait takes its place until it is answered.
enum class Turn { NEXT, AT_ONCE };
bool dialog(const char* title, bool open, float width, const Contents& contents,
            Turn turn = Turn::NEXT);
// In a dialog: Escape or the gamepad's way back.
bool dialog_cancelled();
