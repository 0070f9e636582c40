// The model behind every in-game menu: pages of items, the way through them, and what is selected.
// It neither draws nor knows the host: values are read and changed through the callbacks of a
// description. Its owner serialises all calls. Every function accepts a null model, does nothing
// then and returns 0 or null.
//
// An item's section names its page and, behind slashes, folders inside it: "Display/Advanced".
// Items with an empty part in that path are never shown.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

enum { MENU_TOGGLE = 0, MENU_RANGE, MENU_CHOICE, MENU_ACTION, MENU_TEXT };

// The caller keeps the items and their texts for as long as the model lives.
struct BrannicRuntimeUiItem {
    const char* key;      // for the callbacks
    const char* section;  // null or "": "Settings"
    const char* label;
    const char* help;
    int32_t kind;                  // MENU_...
    int32_t min, max;              // of ranges and choices
    int32_t step;                  // of ranges; below 2: 1
    const char* const* choices;    // may be null
    size_t choice_count;           // 0: plain numbers from min to max
    const int32_t* choice_values;  // null: they count from min
};

// Callbacks return non-zero when they have done it. All but the items may be absent.
struct BrannicRuntimeUiDesc {
    const char* title;
    const char* subtitle;  // read every time: the text may change
    const BrannicRuntimeUiItem* items;
    size_t item_count;
    void* user_data;  // the first argument of every callback
    int (*get_value)(void* user, const BrannicRuntimeUiItem* item, int* value);
    int (*set_value)(void* user, const BrannicRuntimeUiItem* item, int value);
    int (*action)(void* user, const BrannicRuntimeUiItem* item);
    int (*enabled)(void* user, const BrannicRuntimeUiItem* item);
    void (*changed)(void* user);
    void (*visibility)(void* user, int open);
    int (*get_text)(void* user, const BrannicRuntimeUiItem* item, char* text, size_t size);
    int (*set_text)(void* user, const BrannicRuntimeUiItem* item, const char* text);
    const char* system_id;      // for the colours
    const char* confirm_label;  // names of two inputs, for hints
    const char* back_label;
    uint32_t flags;         // 1: large, for fingers
    uint8_t skip_disabled;  // up and down leave out what cannot be changed
};

enum {
    MENU_INPUT_TOGGLE = 0,
    MENU_INPUT_BACK,
    MENU_INPUT_UP,
    MENU_INPUT_DOWN,
    MENU_INPUT_LEFT,
    MENU_INPUT_RIGHT,
    MENU_INPUT_CONFIRM
};

// One row of what is shown.
struct BrannicRuntimeUiRow {
    const BrannicRuntimeUiItem* item;  // null: a page or a folder
    char label[96];
    char value[96];
    int32_t enabled;
};

// Renderers read this; everybody else uses the functions.
struct BrannicRuntimeUi {
    BrannicRuntimeUiDesc desc = {};
    std::vector<std::string> pages;
    std::vector<std::string> prompts;  // to be confirmed, by item; "" or missing: none
    std::shared_ptr<const void>
        owned;  // what the description points to, where nobody else keeps it

    bool open = false;
    bool in_section = false;  // inside a page, not in the list of pages
    size_t page = 0;
    size_t row = 0;
    std::string folder;              // inside the page: "A/B"
    std::vector<size_t> rows_above;  // where the folders were entered

    std::string status;
    uint64_t status_end_ms = 0;
    const BrannicRuntimeUiItem* unconfirmed = nullptr;  // its prompt is shown as the status

    bool editing = false;
    char edited[128] = "";

    std::string toast_title, toast_body;
    float dim = 150.0f / 255, opacity = 1;  // of what lies behind
};

// Null without items.
BrannicRuntimeUi* brannic_runtime_ui_create(const BrannicRuntimeUiDesc* desc);
void brannic_runtime_ui_destroy(BrannicRuntimeUi* ui);

// ---- Opening, closing, moving ----

int brannic_runtime_ui_is_open(const BrannicRuntimeUi* ui);
void brannic_runtime_ui_open(BrannicRuntimeUi* ui);
void brannic_runtime_ui_close(BrannicRuntimeUi* ui);

// MENU_INPUT_..., pressed or let go. 1 when the menu took it.
int brannic_runtime_ui_handle_input(BrannicRuntimeUi* ui, int input, int pressed, int repeat);

void brannic_runtime_ui_enter_section(BrannicRuntimeUi* ui, size_t page);
int brannic_runtime_ui_open_section(BrannicRuntimeUi* ui, const char* page);
void brannic_runtime_ui_leave_section(BrannicRuntimeUi* ui);
int brannic_runtime_ui_enter_folder(BrannicRuntimeUi* ui, size_t row);
int brannic_runtime_ui_leave_folder(BrannicRuntimeUi* ui);

// ---- What is shown ----

size_t brannic_runtime_ui_view_row_count(const BrannicRuntimeUi* ui);
size_t brannic_runtime_ui_view_selected_row(const BrannicRuntimeUi* ui);
int brannic_runtime_ui_view_row(BrannicRuntimeUi* ui, size_t index, BrannicRuntimeUiRow* row);

// "Display > Advanced"
void brannic_runtime_ui_page_title(const BrannicRuntimeUi* ui, char* text, size_t size);

// The rows of the current page or folder, entered or not. A folder has no item, only a name.
size_t brannic_runtime_ui_page_entry_count(const BrannicRuntimeUi* ui);
const BrannicRuntimeUiItem* brannic_runtime_ui_page_entry(const BrannicRuntimeUi* ui, size_t index,
                                                          char* name, size_t size);

// The items of any page that lie in no folder.
size_t brannic_runtime_ui_section_item_count(const BrannicRuntimeUi* ui, size_t page);
const BrannicRuntimeUiItem* brannic_runtime_ui_section_item(const BrannicRuntimeUi* ui, size_t page,
                                                            size_t index);

// ---- Values ----

// Changes the selected row by one step; `activate` also runs actions and enters folders.
int brannic_runtime_ui_adjust_current(BrannicRuntimeUi* ui, int delta, int activate, int repeat);

int brannic_runtime_ui_current_value(BrannicRuntimeUi* ui, const BrannicRuntimeUiItem* item,
                                     int* value);
int brannic_runtime_ui_item_enabled(BrannicRuntimeUi* ui, const BrannicRuntimeUiItem* item);
void brannic_runtime_ui_current_text(BrannicRuntimeUi* ui, const BrannicRuntimeUiItem* item,
                                     char* text, size_t size);
int brannic_runtime_ui_commit_text(BrannicRuntimeUi* ui, const BrannicRuntimeUiItem* item,
                                   const char* text);
int brannic_runtime_ui_wants_text_input(const BrannicRuntimeUi* ui);

// The first call shows the prompt, a second one while it is shown returns 1.
int brannic_runtime_ui_confirm(BrannicRuntimeUi* ui, const BrannicRuntimeUiItem* item,
                               const char* prompt);

// ---- Messages ----

void brannic_runtime_ui_set_status(BrannicRuntimeUi* ui, const char* text);  // 47 characters count
int brannic_runtime_ui_status_visible(const BrannicRuntimeUi* ui);
void brannic_runtime_ui_set_toast(BrannicRuntimeUi* ui, const char* title, const char* body);
int brannic_runtime_ui_toast_visible(const BrannicRuntimeUi* ui);
void brannic_runtime_ui_set_backdrop(BrannicRuntimeUi* ui, float dim, float opacity);  // 0 to 1
