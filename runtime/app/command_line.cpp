#include "app/command_line.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "app/regional_launch.h"
#include "mods/mod_session.h"
#include "settings/folders.h"
#include "settings/settings_files.h"
#include "support/c_results.h"
#include "support/environment.h"

namespace {

bool is_option(const char* argument) {
    return std::strncmp(argument, "--", 2) == 0;
}

// Shells split a path at its blanks. The longest run of arguments that names something together is
// the path; without any, it is the next argument alone. `index` moves to the last one taken.
std::string read_path_argument(const LaunchState& launch, int& index) {
    std::string candidate = launch.argv[index + 1];
    std::string path = candidate;
    int last = index + 1;
    for (int next = index + 2; next < launch.argc && !is_option(launch.argv[next]); ++next) {
        candidate += ' ';
        candidate += launch.argv[next];
        if (path_exists(candidate)) {
            path = candidate;
            last = next;
        }
    }
    index = last;
    return path;
}

// Options that take the next argument; false for any other.
bool read_value(LaunchState& launch, std::string_view name, const char* value) {
    PsxNetplayConfig& net = launch.netplay;
    if (name == "--debug-port") {
        // Accepted for scripts that pass it.
    } else if (name == "--renderer") {
        if (const auto code = TessaruneV4::code_of_word(value, TessaruneV4::renderer_words)) {
            g_settings_sources.command_line.video.renderer = code;
        }
    } else if (name == "--window-title") {
        g_settings_sources.command_line.runtime.window_title = value;
    } else if (name == "--netplay-query") {
        launch.options.launcher = true;
    } else if (name.starts_with("--net-")) {
        const std::string_view field = name.substr(6);
        if (field == "slot") {
            net.slot = std::atoi(value);
        } else if (field == "input-player") {
            net.input_player = std::atoi(value);
        } else if (field == "bind") {
            copy_text(net.bind, value);
        } else if (field == "peer") {
            copy_text(net.peer, value);
        } else if (field == "delay") {
            net.input_delay = std::atoi(value);
        } else if (field == "session-id") {
            net.session_id = uint32_t(std::strtoul(value, nullptr, 10));
        } else {
            return false;
        }
        net.enabled = 1;
    } else {
        return false;
    }
    return true;
}

void read_switch(LaunchState& launch, std::string_view name) {
    auto& options = launch.options;
    if (name == "--launcher-disc-check") {
        options.launcher_disc_check = true;
    } else if (name == "--launcher") {
        options.launcher = true;
        setenv("BRANNIC_LAUNCHER_PREGAME", "1", 1);
    } else if (name == "--no-launcher") {
        options.no_launcher = true;
    } else if (name == "--game-mode" || name == "--no-game-mode") {
        options.game_mode = name == "--game-mode";
    } else if (name == "--headless" || name == "--headless-opengl") {
        g_host_mode.headless = true;
        g_host_mode.headless_opengl |= name == "--headless-opengl";
        options.no_launcher = true;
    } else if (name == "--hidden-window") {
        g_host_mode.hidden_window = true;
        options.no_launcher = true;
    } else if (name == "--netplay") {
        launch.netplay.enabled = 1;
    }
}

void read_bare_argument(LaunchState& launch, const char* argument) {
    if (launch.options.bios_chosen) {
        std::fprintf(stderr,
                     "tessarune: ignoring unexpected positional argument after BIOS selection: "
                     "%s\n",
                     argument);
        return;
    }
    launch.options.bios = argument;
    launch.options.bios_chosen = true;
}

}  // namespace

std::optional<int> read_command_line(LaunchState& launch) {
    auto& options = launch.options;
    const struct {
        std::string_view name;
        std::string* path;
    } paths[] = {{"--bios", &options.bios},
                 {"--game", &options.game},
                 {"--disc", &options.disc},
                 {"--memcard-dir", &options.memcard_dir}};

    for (int index = 1; index < launch.argc; ++index) {
        const char* argument = launch.argv[index];
        const bool has_value = index + 1 < launch.argc;
        const auto* path = std::find_if(std::begin(paths), std::end(paths), [&](const auto& entry) {
            return has_value && entry.name == argument;
        });
        if (path != std::end(paths)) {
            *path->path = read_path_argument(launch, index);
            options.bios_chosen |= path->path == &options.bios;
        } else if (has_value && read_value(launch, argument, launch.argv[index + 1])) {
            ++index;
        } else if (*argument == '-') {
            read_switch(launch, argument);
        } else {
            read_bare_argument(launch, argument);
        }
    }

    if (environment_switch("PSX_HEADLESS").value_or(false)) {
        g_host_mode.headless = true;
        options.no_launcher = true;
    }
    g_host_mode.hidden_window |= environment_switch("PSX_HIDDEN_WINDOW").value_or(false);

    if (options.disc.empty()) {  // the edition's disc of the last run
        options.disc = TessaruneV4::regional::selected_disc().string();
    }
    if (!options.memcard_dir.empty()) {  // no card of the settings lies there
        auto& memcard = g_settings_sources.command_line.memcard;
        memcard.dir = options.memcard_dir;
        memcard.card1 = memcard.card2 = "";
    }
    g_settings_sources.environment = TessaruneV4::read_setting_variables();
    settings_compute();
    return std::nullopt;
}

std::optional<int> run_mod_plugin_audit(LaunchState& launch) {
    const auto end = launch.argv + launch.argc;
    auto argument = std::find_if(launch.argv, end, [](const char* text) {
        return std::strcmp(text, "--audit-mod-plugins") == 0;
    });
    if (argument == end) {
        return std::nullopt;
    }
    std::vector<std::filesystem::path> folders;
    for (++argument; argument != end && !is_option(*argument); ++argument) {
        folders.push_back(*argument);
    }
    const TessaruneV4::ModPluginAudit audit = TessaruneV4::mod_audit_registered_plugins(folders);
    std::printf("mod plugin audit: %zu manifest(s), %zu declared id(s), %zu registered id(s)\n",
                size_t(audit.manifests), audit.declared.size(),
                TessaruneV4::mod_registered_plugin_ids().size());
    for (const std::string& error : audit.errors) {
        std::printf("  manifest error: %s\n", error.c_str());
    }
    for (const std::string& id : audit.undeclared) {
        std::printf("  UNDECLARED (can never run): %s\n", id.c_str());
    }
    const bool pass = !folders.empty() && audit.errors.empty() && audit.undeclared.empty();
    std::printf("mod plugin audit: %s\n", pass ? "PASS" : "FAIL");
    return pass ? EXIT_SUCCESS : EXIT_FAILURE;
}

std::optional<int> find_game_config(LaunchState& launch) {
    const std::string& named = launch.options.game;
    if (named.empty() && TessaruneV4::regional::has_catalogue()) {
        // Each edition of a package brings its own, and no other one will do.
        launch.game_config_path = exe_dir_from_argv(launch.program()) / "game.toml";
        if (!std::filesystem::is_regular_file(launch.game_config_path)) {
            std::fputs("Missing regional backend game.toml\n", stderr);
            return EXIT_FAILURE;
        }
        return std::nullopt;
    }
    launch.game_config_path =
        resolve_existing_runtime_path(named.empty() ? "game.toml" : named, launch.program());
    if (launch.game_config_path.empty()) {
        launch.game_config_path = named;  // to be found from the current folder, or missed
    }
    return std::nullopt;
}
