// The game menu's page of mods: each feature with its switch and its options. What the host knows
// is read when the menu opens; changes go to the host, which tells whether they take effect at
// once. Under the menu's lock.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/menus/menu_model.h"
#include "launcher/launcher_api.h"

class GameMenuMods {
  public:
    struct Entry {
        std::string package, feature;
        std::string option;  // empty: the switch of the feature itself
        std::string key, section, label, help;
        std::vector<std::string> words;  // of a choice: what its options are called by the mod
        std::vector<std::string> names;  // ... and by the player
        std::vector<const char*> name_texts;
        int32_t kind = MENU_TOGGLE, min = 0, max = 1, step = 1;
        int value = 0;
        bool enabled = true;

        std::string text_of(int wanted) const;  // as the mod's options are kept
    };

    // Features that are hidden, or made for another game, are left out; so is `own`, the package
    // that brings the menu.
    void read(const BrannicLauncherCModProvider* mods, std::string_view own);

    // What may have changed since: values, unless `only_enabled`, and which options count.
    void refresh(const BrannicLauncherCModProvider* mods, bool only_enabled);

    // The items refer to the entries, which stay where they are until the next `read`.
    void add_items(std::vector<BrannicRuntimeUiItem>& items) const;
    Entry* find(const BrannicRuntimeUiItem* item);

  private:
    void add_feature(const BrannicLauncherCModProvider* mods,
                     const BrannicLauncherCModFeature& feature);
    Entry& add(const BrannicLauncherCModFeature& feature, const std::string& section);

    std::deque<Entry> entries_;
};
