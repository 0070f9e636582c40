// Players whom this player does not want to hear from, or not to meet at all, by the account that
// the lobby server knows them by. Kept in moderation.ini; every change is written at once. Window
// thread.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

enum ModerationLevel {
    MODERATION_NONE = 0,
    MODERATION_IGNORED,  // their chat is hidden
    MODERATION_BLOCKED   // ... they stand in no list, and the server is asked not to pair us
};

struct ModeratedPlayer {
    std::string account;
    std::string label;  // what they were called last; names change hands, accounts don't
    int level = MODERATION_IGNORED;
};

// Reads the folder's list, and keeps the changes there.
void brannic_moderation_load(const std::filesystem::path& folder);

int brannic_moderation_level(std::string_view account);
bool brannic_moderation_is_ignored(std::string_view account);  // or blocked
bool brannic_moderation_is_blocked(std::string_view account);

// An empty label keeps the one that is known. An account that can't be written down stays out.
bool brannic_moderation_take_failure();  // true once after a change that could not be saved
void brannic_moderation_set(std::string_view account, std::string_view label, int level);

const std::vector<ModeratedPlayer>& brannic_moderation_players();
std::string brannic_moderation_blocked_list();  // accounts between semicolons, for the server
