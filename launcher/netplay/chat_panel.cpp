#include "launcher/netplay/chat_panel.h"

#include <imgui.h>

#include <algorithm>
#include <utility>

#include "launcher/moderation.h"
#include "launcher/netplay/lobby_widgets.h"
#include "support/ascii.h"
#include "support/ini_document.h"

namespace {

constexpr float SEND_WIDTH = 72;
constexpr size_t LONGEST_LINE = 255;

void draw_line(LauncherModel& m, const BrannicLauncherCChatLine& line) {
    const std::string words = field_text(line.text);
    if (line.is_notice) {
        text_wrapped(g_th->text_dim, words);
        return;
    }
    const std::string account = field_text(line.account), sender = field_text(line.sender);
    text(line.is_system ? g_th->ok : g_th->accent_alt,
         elide_right(sender.empty() ? "?" : sender, content_width() / 2));
    if (!line.is_system) {
        np_player_menu(m, account, sender, field_text(line.message_id));
    }
    ImGui::SameLine(0, 8);
    text_wrapped(g_th->text, words);
}

void draw_log(LauncherModel& m, const ChatPanelIo& io, ChatInput& input) {
    const auto lines = lobby_list(m, io.count, io.get);
    if (lines.empty()) {
        text_wrapped(g_th->text_dim, io.empty);
    }
    uint32_t last_serial = 0;
    for (const auto& [line, i] : lines) {
        last_serial = line.serial;
        const bool hidden = !line.is_notice && !line.is_system &&
                            brannic_moderation_is_ignored(field_text(line.account));
        if (!hidden) {
            ImGui::PushID(i);
            draw_line(m, line);
            ImGui::PopID();
        }
    }
    if (last_serial != input.last_serial) {
        input.last_serial = last_serial;
        ImGui::SetScrollHereY(1);
    }
}

void send(LauncherModel& m, const ChatPanelIo& io, ChatInput& input) {
    const std::string words(trimmed(input.words));
    if (words.empty()) {
        return;
    }
    if (lobby_ask(m, io.send, -1, words.c_str())) {
        m.netplay.status = io.failed;
    } else {
        input.words.clear();
    }
}

}  // namespace

void draw_chat_panel(LauncherModel& m, const ChatPanelIo& io, ChatInput& input) {
    ImGui::PushID(io.id);
    eyebrow_tracked(io.title);
    const float field = ImGui::GetFrameHeight() + ImGui::GetStyle().ItemSpacing.y + 2;
    ImGui::PushStyleColor(ImGuiCol_ChildBg, color(g_th->bg, 0.5f));
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(12, 10));
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, ImVec2(g_th->space_sm, 5));
    ImGui::PushStyleVar(ImGuiStyleVar_ChildRounding, g_th->radius_sm);
    if (ImGui::BeginChild("##chat_log",
                          {0, std::max(ImGui::GetContentRegionAvail().y - field, 80.0f)}, true,
                          ImGuiWindowFlags_NavFlattened)) {
        draw_log(m, io, input);
    }
    ImGui::EndChild();
    ImGui::PopStyleVar(3);
    ImGui::PopStyleColor();

    if (std::exchange(input.refocus, false)) {
        ImGui::SetKeyboardFocusHere();
    }
    const bool entered =
        text_field("##chat_edit", input.words, content_width() - SEND_WIDTH - g_th->space_sm,
                   {.hint = io.hint, .report = Report::ENTER, .most_bytes = LONGEST_LINE});
    ImGui::SameLine(0, g_th->space_sm);
    const bool clicked = button("Send", {SEND_WIDTH, ImGui::GetFrameHeight()});
    if (entered || clicked) {
        input.refocus = true;
        send(m, io, input);
    }
    ImGui::PopID();
}
