// Times the steps between starting the program and the first guest instruction. A scope object
// lives as long as its step; scopes of one thread nest. Any thread.
#pragma once

namespace TessaruneV4 {

enum class HostLaunchStage {
    ProviderCommit,
    RuntimeCommit,
    Commit,
    DiscHash,
    PrepareResources,
    MediaProvider,
    Resolve,
    OverlayVerify,
    DerivedDisc,
    SaveState,
    BuildDiscIndex,
    OverlayWorker,
    OverlayJoin,
    PluginActivation,
    PluginCallback,
    ProviderNetplayCommit
};

class HostLaunchTimingScope {
  public:
    // Both labels are copied (63 characters count) and may be null.
    explicit HostLaunchTimingScope(HostLaunchStage stage, const char* package = nullptr,
                                   const char* feature = nullptr);
    ~HostLaunchTimingScope();
    HostLaunchTimingScope(const HostLaunchTimingScope&) = delete;
    HostLaunchTimingScope& operator=(const HostLaunchTimingScope&) = delete;

    void mark_ok();  // without it the step counts as failed
};

}  // namespace TessaruneV4
