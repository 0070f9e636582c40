#include "app/launcher_settings.h"

#include <gtest/gtest.h>

#include "app/game_mode.h"
#include "app/launcher_checks.h"
#include "frontend/frontend_settings.h"
#include "support/temporary_folder.h"

using TessaruneV4::UserSettings;

namespace {

struct Console {  // a run with a few choices, none of them the default
    Console() {
        g_frontend_settings = {};
        launch.config.video.window_width = 1600;
        launch.config.video.vsync = 2;
        launch.config.video.renderer = 0;
        launch.config.localization = {"fr", {{"en", "English"}, {"fr", "Français"}}};
        launch.players = {
            PlayerChoice{.device = "030000005e040000", .deadzone = 6553},
            PlayerChoice{.device = "none", .pad_mode = TessaruneV4::PAD_MODE_DIGITAL}};
        g_frontend_settings.fast_forward_speed = 2.5;
        g_frontend_settings.rewind_buttons = 1004;
    }
    ~Console() { g_frontend_settings = {}; }
    LaunchState launch{0, nullptr};
};

TEST(LauncherSettings, ChangeOnlyWhatThePlayerChanges) {
    Console console;
    LaunchState& launch = console.launch;
    UserSettings settings;
    settings.netplay.lobby_url = "https://lobby.example";  // the launcher does not know this one
    BrannicLauncherCSettings record = settings_for_launcher(launch, settings);
    EXPECT_EQ(record.language, 1);
    EXPECT_EQ(record.fast_forward_speed, 25);

    record.player_source[1] = LAUNCHER_SOURCE_KEYBOARD;
    record.assist_pads[2] = 500;  // no shortcut's code
    take_launcher_settings(record, launch, settings);
    put_settings_in_force(settings, launch);
    EXPECT_EQ(launch.config.video.window_width, 1600u);
    EXPECT_EQ(launch.config.video.vsync, 2);
    EXPECT_EQ(launch.config.video.renderer, 0);
    EXPECT_EQ(launch.config.localization.language, "fr");
    EXPECT_EQ(launch.players[0].device, "030000005e040000");
    EXPECT_EQ(launch.players[0].deadzone, 6553);
    EXPECT_EQ(launch.players[1].device, "keyboard");
    EXPECT_EQ(launch.players[1].pad_mode, TessaruneV4::PAD_MODE_DIGITAL);
    EXPECT_EQ(g_frontend_settings.rewind_buttons, 1004);
    EXPECT_EQ(g_frontend_settings.fast_forward_buttons, 1528);
    EXPECT_EQ(g_frontend_settings.fast_forward_speed, 2.5);
    EXPECT_EQ(settings.netplay.lobby_url, "https://lobby.example");
}

TEST(GameMode, FollowsThePlayerThenTheSession) {
    struct Case {
        GameModeEnvironment environment;
        bool game_mode;
    };
    for (const Case& c : {Case{{nullptr, nullptr, nullptr, nullptr, -1}, false},
                          {{"0", "gamescope", "w-0", "1", -1}, false},
                          {{"00", nullptr, nullptr, nullptr, -1}, true},
                          {{"", "KDE", "", "1", -1}, true},
                          {{"1", "gamescope", nullptr, "1", 0}, false},
                          {{nullptr, "GNOME:gamescope", nullptr, nullptr, -1}, true}}) {
        const char* reason = nullptr;
        EXPECT_EQ(psx_game_mode_detect(c.environment, &reason), c.game_mode) << reason;
    }
}

TEST(LauncherChecks, SayWhatIsWrongWithABiosImage) {
    const TemporaryFolder folder;
    BrannicLauncherCBiosVerify answer;
    EXPECT_EQ(yx_bios_verify((folder / "none.bin").c_str(), &answer), 1);
    EXPECT_STREQ(answer.message, "BIOS file not found.");
    EXPECT_EQ(yx_bios_verify(folder.write("short.bin", "x").c_str(), &answer), 1);
    EXPECT_STREQ(answer.message, "BIOS must be exactly 524288 bytes (got 1). Use SCPH1001.BIN.");
    EXPECT_FALSE(answer.usable);
}

}  // namespace
