#include "launcher/game_menu.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "frontend/menus/menu_host.h"
#include "frontend/menus/menu_model.h"
#include "frontend/menus/menu_standard.h"
#include "input/host_keymap.h"
#include "support/c_results.h"

namespace {

// The host, as the menu finds it.
struct {
    int discs = 0, inserted = 0;
    bool paused = false;
    std::vector<int> exits;
    PsxHostVideoSettings video = {};
    uint32_t restart = 0;
    std::string pauses = "true";  // as its mods keep it
} host;

const BrannicLauncherCModProvider MODS = {.feature_option_get = [](void*, const char*, const char*,
                                                                   int index,
                                                                   BrannicLauncherCModOption* out) {
    copy_text(out->id, "pause");
    copy_text(out->value, host.pauses);
    return int(index == 0);
}};

PsxMenuHost host_record(bool by_default) {
    return {.version = 1,
            .set_paused =
                [](int paused) {
                    host.paused = paused != 0;
                    return 1;
                },
            .video_get = [](PsxHostVideoSettings* out) { *out = host.video; },
            .video_apply =
                [](const PsxHostVideoSettings* wanted) {
                    host.video = *wanted;
                    return host.restart;
                },
            .mod_set =
                [](const char*, const char*, const char*, const char* value) {
                    host.pauses = value;
                    return 0;
                },
            .request_exit = [](int kind) { host.exits.push_back(kind); },
            .disc_count = [] { return host.discs; },
            .disc_mounted = [] { return 1; },
            .disc_insert =
                [](int disc) {
                    host.inserted = disc;
                    return 0;
                },
            .launcher_game_info = [](BrannicLauncherCGameInfo* out) { out->mod_provider = &MODS; },
            .default_selection = by_default};
}

class GameMenu : public testing::Test {
  protected:
    void SetUp() override { host_keymap_load(nullptr); }
    void TearDown() override { menu.detach(nullptr); }

    bool attach(int discs, bool by_default = false) {
        host = {};
        host.discs = discs;
        record = host_record(by_default);
        return menu.attach(nullptr, nullptr, nullptr, &record) != 0;
    }
    bool press(SDL_Keycode key) {
        SDL_Event event = {};
        event.type = SDL_EVENT_KEY_DOWN;
        event.key.key = key;
        return menu.event(nullptr, &event) != 0;
    }
    void press(std::initializer_list<SDL_Keycode> keys) {
        for (const SDL_Keycode key : keys) {
            press(key);
        }
    }
    bool is_open() { return menu.is_open(nullptr) != 0; }

    const PsxMenuProvider& menu = *brannic_ui_psx_menu_provider();
    PsxMenuHost record;
};

TEST_F(GameMenu, TakesKeysOnlyWhileItIsOpen) {
    EXPECT_FALSE(attach(1, true)) << "nobody asked for it, and there is no other disc";
    ASSERT_TRUE(attach(1));
    EXPECT_FALSE(press(SDLK_DOWN));
    EXPECT_TRUE(press(SDLK_F10));
    EXPECT_TRUE(is_open() && host.paused);
    EXPECT_TRUE(press('x'));
    press({SDLK_ESCAPE});
    EXPECT_FALSE(is_open() || host.paused);
}

TEST_F(GameMenu, LeavesTheGameAfterASecondPress) {
    ASSERT_TRUE(attach(1));
    press({SDLK_F10, SDLK_DOWN, SDLK_RETURN, SDLK_UP, SDLK_RETURN});  // the last one: Quit game
    EXPECT_TRUE(host.exits.empty());
    press(SDLK_RETURN);
    EXPECT_EQ(host.exits, std::vector<int>{MENU_EXIT_QUIT});
    EXPECT_FALSE(is_open());
}

TEST_F(GameMenu, RemembersWhetherItPauses) {
    ASSERT_TRUE(attach(1));
    press({SDLK_F10, SDLK_DOWN, SDLK_RETURN, SDLK_DOWN, SDLK_RETURN});
    EXPECT_FALSE(host.paused);
    menu.detach(nullptr);
    ASSERT_TRUE(menu.attach(nullptr, nullptr, nullptr, &record));
    press(SDLK_F10);
    EXPECT_TRUE(is_open() && !host.paused);
}

TEST_F(GameMenu, ChangesDiscs) {
    ASSERT_TRUE(attach(3, true));
    press({SDLK_F10, SDLK_UP, SDLK_RETURN, SDLK_RIGHT, SDLK_DOWN, SDLK_RETURN});
    EXPECT_EQ(host.inserted, 2);
    EXPECT_FALSE(is_open());
}

TEST_F(GameMenu, RestartsOnceWhenItCloses) {
    ASSERT_TRUE(attach(1));
    host.restart = 4;
    press({SDLK_F10, SDLK_UP, SDLK_RETURN, SDLK_RETURN});  // the last page: Render thread
    EXPECT_EQ(host.video.render_thread, 1);
    EXPECT_TRUE(host.exits.empty());
    press({SDLK_F10, SDLK_F10, SDLK_F10});
    EXPECT_EQ(host.exits, std::vector<int>{MENU_EXIT_RELAUNCH});
}

TEST(StandardMenu, HasTheItemsThatItsMaskNames) {
    BrannicRuntimeUiStandardDesc desc = {.item_mask = 1ull << 40};
    EXPECT_EQ(brannic_runtime_ui_create_standard(&desc), nullptr);
    desc = {.item_mask = MENU_ITEM_VIEW_MODE | MENU_ITEM_BACKDROP | MENU_ITEM_STATE_SLOT,
            .view_modes = 4,
            .state_slot_max = -3};
    BrannicRuntimeUi* ui = brannic_runtime_ui_create_standard(&desc);
    ASSERT_EQ(ui->desc.item_count, 4u);
    EXPECT_EQ(ui->desc.items[0].choice_count, 2u);
    EXPECT_EQ(ui->desc.items[0].choice_values[1], 2);
    EXPECT_EQ(ui->desc.items[3].max, 10);
    brannic_runtime_ui_destroy(ui);
}

}  // namespace
