#include "settings/settings.h"

#include <gtest/gtest.h>

using namespace TessaruneV4;

namespace {

TEST(Settings, TheLastSourceThatSaysSomethingWins) {
    SettingsSources sources;
    EXPECT_EQ(settings_in_force(sources).video.vsync, 1);
    sources.game.video.vsync = 0;
    sources.game.video.window_width = 800;
    sources.player.video.vsync = -1;
    EXPECT_EQ(settings_in_force(sources).video.vsync, -1);
    sources.mods.video.vsync = 0;
    EXPECT_EQ(settings_in_force(sources).video.vsync, 0);
    sources.environment.video.vsync = 2;
    EXPECT_EQ(settings_in_force(sources).video.vsync, 2);
    EXPECT_EQ(settings_in_force(sources).video.window_width, 800);
    sources = {};  // what a source no longer says is gone
    EXPECT_EQ(settings_in_force(sources).video.window_width, 0);
}

TEST(Settings, SomeLooksAreOnlyForMods) {
    SettingsSources sources;
    sources.game.video.frame_interpolation = true;
    sources.player.video.frame_interpolation = true;
    EXPECT_FALSE(settings_in_force(sources).video.frame_interpolation);
    sources.mods.video.frame_interpolation = true;
    EXPECT_TRUE(settings_in_force(sources).video.frame_interpolation);
}

}  // namespace
