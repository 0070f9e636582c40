// Calls the lobby service, which the calling program may provide. Callbacks that it doesn't offer
// are null; `slot` is the callback to use. Main thread.
#pragma once

#include <cstring>
#include <string>
#include <type_traits>

#include "launcher/model.h"
#include "launcher/netplay/netplay_api.h"
#include "support/ascii.h"

using LobbyService = BrannicLauncherCNetplayCallbacks;

inline const LobbyService* lobby_service(const LauncherModel& m) {
    return m.game.netplay_available ? m.game.netplay : nullptr;
}

// Returns true if the service offers all of these callbacks.
template <typename... Slots>
bool lobby_offers(const LauncherModel& m, Slots... slots) {
    const LobbyService* service = lobby_service(m);
    return service && ((service->*slots != nullptr) && ...);
}

// Calls a callback and returns its result, or returns `otherwise` if it is missing.
template <typename Answer, typename... Wanted, typename... Given>
Answer lobby_ask(const LauncherModel& m, Answer (*LobbyService::*slot)(void*, Wanted...),
                 std::type_identity_t<Answer> otherwise, Given... given) {
    const LobbyService* service = lobby_service(m);
    return service && service->*slot ? (service->*slot)(service->user_data, given...) : otherwise;
}

// Returns all records of one of the service's lists.
template <typename Record>
std::vector<ListRecord<Record>> lobby_list(const LauncherModel& m,
                                           int (*LobbyService::*count)(void*),
                                           int (*LobbyService::*get)(void*, int, Record*)) {
    const LobbyService* service = lobby_service(m);
    return service ? read_list<Record>(service->user_data, service->*count, service->*get)
                   : std::vector<ListRecord<Record>>();
}

// Calls a callback, if it isn't missing, and ignores its result.
template <typename Answer, typename... Wanted, typename... Given>
void lobby_tell(const LauncherModel& m, Answer (*LobbyService::*slot)(void*, Wanted...),
                Given... given) {
    const LobbyService* service = lobby_service(m);
    if (service && service->*slot) {
        (service->*slot)(service->user_data, given...);
    }
}

// Returns the text in a record's field, on a single line. It may come from another player: the
// terminator may be missing, and a name may contain line feeds.
template <size_t Size>
std::string field_text(const char (&field)[Size]) {
    return one_line({field, strnlen(field, Size)});
}

// Calls a callback that returns a string, and puts it on a single line. Returns "" if there is
// none.
inline std::string lobby_text(const LauncherModel& m, const char* (*LobbyService::*slot)(void*)) {
    const char* const text = lobby_ask(m, slot, nullptr);
    return one_line(text ? text : "");
}
