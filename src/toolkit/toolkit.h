#pragma once

#include "engine/component.h"
#include "schema/definition.h"

/// The toolkit connects the scenes of an engine to a replication server. Register the game's own classes, then:
///
///     Engine engine({.content = Platform::Current().contentPath});
///     Toolkit::Start(engine);
///     engine.scenes.LoadNow("World");  // with a TessaryBridge in it
///     engine.Run();
namespace tessary {

namespace Toolkit {

/// Starts the toolkit. Call it once for each engine, before its first scene. It registers the toolkit's classes,
/// preloads the assets, registers the stored configs, adds the stages to the frame, and limits the frame rate of a
/// simulator. Without a game's definition, the toolkit knows only the built-in record types. The runtime settings get
/// the definition's schema id unless they name one.
void Start(engine::Engine& engine, const Definition& definition = {});

}  // namespace Toolkit

/// Notifies providers and instantiators that the game is ending, even if there is no bridge to do it.
class OnApplicationQuitSender final : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    static void InstantiateSender(engine::Engine& engine);

    void OnQuit() override;
};

}  // namespace tessary
