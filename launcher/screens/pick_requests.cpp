#include "launcher/screens/pick_requests.h"

#include <cstdlib>
#include <filesystem>

#include "launcher/file_dialogs.h"
#include "launcher/screens/file_browser.h"
#include "launcher/screens/ui_input.h"

namespace {

bool native_picker_failed = false;

bool is_file(const std::string& path) {
    std::error_code error;
    return !path.empty() && std::filesystem::is_regular_file(path, error);
}

std::vector<std::string> texts(const char* const* list, int count) {
    std::vector<std::string> result;
    for (int i = 0; i < count; i++) {
        if (list[i]) {
            result.emplace_back(list[i]);
        }
    }
    return result;
}

LauncherPick ask_desktop(const PickRequest& request, std::string& path) {
    const LauncherPickFilter filter = {request.patterns, request.filter_label};
    switch (request.kind) {
        case PickKind::OPEN_FILE:
            return launcher_try_pick_file(request.title, filter, path);
        case PickKind::SAVE_FILE:
            return launcher_try_pick_save_file(request.title, filter, path);
        case PickKind::FOLDER:
            return launcher_try_pick_folder_in(request.title, request.default_path, path);
    }
    return LauncherPick::FAILED;
}

}  // namespace

void ui_pick(LauncherModel& m, PickRequest request) {
    if (launcher_native_file_picker_available()) {
        std::string path;
        const LauncherPick answer = ask_desktop(request, path);
        ui_input_release_all();
        if (answer != LauncherPick::FAILED) {
            request.on_pick(answer == LauncherPick::CHOSEN ? path.c_str() : nullptr);
            return;
        }
        native_picker_failed = true;
    }
    open_builtin_picker(m, std::move(request));
}

void ui_pick_file(LauncherModel& m, const char* title, std::vector<std::string> patterns,
                  const char* filter_label, std::function<void(const char* path)> on_pick) {
    ui_pick(m, {.title = title ? title : "",
                .patterns = std::move(patterns),
                .filter_label = filter_label ? filter_label : "",
                .on_pick = std::move(on_pick)});
}

PickRequest rom_pick_request(const LauncherModel& m, std::string title, bool embedded) {
    PickRequest request = {.title = title.empty() ? "Select game file" : std::move(title),
                           .embedded = embedded};
    if (m.game.media_pattern_count > 0) {
        request.patterns = texts(m.game.media_patterns, m.game.media_pattern_count);
        request.filter_label = m.game.media_filter_label ? m.game.media_filter_label : "";
    } else {
        request.patterns.assign(m.profile->disc_patterns.begin(), m.profile->disc_patterns.end());
        request.filter_label = m.profile->picker_label ? m.profile->picker_label : "";
    }
    const char* hint = std::getenv("BRANNIC_DISC_HINT");
    if (is_file(m.rom_path)) {
        request.default_path = m.rom_path;
    } else if (hint && is_file(hint)) {
        request.default_path = hint;
    }
    return request;
}

void request_rom_picker(LauncherModel& m, std::string title, bool embedded) {
    PickRequest request = rom_pick_request(m, std::move(title), embedded);
    request.on_pick = [&m](const char* path) {
        if (path) {
            m.job_error.clear();  // it was about the previous file
            launcher_model_set_rom(m, path);
        }
    };
    ui_pick(m, std::move(request));
}

void request_bios_picker(LauncherModel& m, const char* title, bool embedded) {
    PickRequest request = {.title = title && *title ? title : "Select BIOS file",
                           .patterns = {"*.bin", "*.rom"},
                           .filter_label = "BIOS image (.bin .rom)",
                           .default_path = m.settings.bios_path,
                           .embedded = embedded};
    if (m.game.bios_pattern_count > 0) {
        request.patterns = texts(m.game.bios_patterns, m.game.bios_pattern_count);
        request.filter_label = m.game.bios_picker_label ? m.game.bios_picker_label : "BIOS image";
    }
    request.on_pick = [&m](const char* path) {
        if (path) {
            launcher_model_request_bios_path(m, path);
        }
    };
    ui_pick(m, std::move(request));
}

bool desktop_picker_failed() {
    return native_picker_failed;
}
