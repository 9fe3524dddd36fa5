#pragma once

#include "engine/component.h"

/// The toolkit connects the scenes of an engine to a replication server. Register the game's own classes, then:
///
///     Engine engine({.content = Platform::Current().contentPath});
///     Toolkit::Start(engine);
///     engine.scenes.LoadNow("World");  // with a TessaryBridge in it
///     engine.Run();
namespace tessary {

namespace Toolkit {

/// Once for each engine, before its first scene: makes the toolkit's classes known, preloads the assets, registers the
/// stored configs, puts the stages into the frame, and keeps the frame rate of a simulator.
void Start(engine::Engine& engine);

}  // namespace Toolkit

/// Tells providers and instantiators that the game ends, also when no bridge is there to do it.
class OnApplicationQuitSender final : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    static void InstantiateSender(engine::Engine& engine);

    void OnQuit() override;
};

}  // namespace tessary
