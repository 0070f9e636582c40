// A log of chat lines with a field to answer. Where the lines come from is its caller's matter.
// Window thread.
#pragma once

#include <functional>

#include "launcher/netplay/lobby_host.h"

struct ChatPanelIo {
    int (*LobbyHost::*send)(void* user, const char* text);
    int (*LobbyHost::*count)(void* user);
    int (*LobbyHost::*get)(void* user, int index, BrannicLauncherCChatLine* out);

    const char* id;
    const char* title;
    const char* empty;   // said while there is no line
    const char* hint;    // in the empty field
    const char* failed;  // said when a line could not be sent
};

// Fills the pane that it stands in.
void draw_chat_panel(LauncherModel& m, const ChatPanelIo& io, ChatInput& input);
