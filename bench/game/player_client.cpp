/*
 * Measures two costs of a player's client: checking fifty dialogue conditions after a variable has
 * changed, beside the same conditions run as bare Lua, and a whole frame in which the player does
 * nothing. Each benchmark sets up its own interpreter or engine and lets it come to rest before
 * the timing starts.
 */
#include "bench/support.h"
#include "engine/engine.h"
#include "foundation/log/console.h"
#include "foundation/platform.h"
#include "foundation/settings/prefs.h"
#include "foundation/settings/runtime_settings.h"
#include "game/find.h"
#include "game/start.h"
#include "game/trainer/dialogue_sync.h"
#include "game/trainer/trainer.h"
#include "game/world/sun_controller.h"
#include "packages/dialogue/dialogue.h"
#include "packages/dialogue/lua_interpreter.h"

namespace {

using namespace tessary;

constexpr int conditionCount = 50;

// Each index gives a different text. Lua evaluates the right side of "and" only if the left holds,
// so HasItem is called only for the condition whose number is the score.
std::string ConditionText(int index) { return Format("Variable.score == {0} and HasItem('apple1', 1)", index); }

/// The same chunks in an interpreter of their own, with a plain table and a function that knows nothing.
void BareLuaCalls(benchmark::State& state) {
    engine::LuaInterpreter lua;
    // With a score of 7, only the eighth of the fifty chunks gets as far as calling HasItem.
    lua.Run("Variable = {score = 7}; function HasItem() return false end");
    std::vector<std::string> chunks;
    // Without "return" the expression would not be a valid chunk.
    for (int i = 0; i < conditionCount; ++i) chunks.push_back("return " + ConditionText(i));
    for (auto _ : state)
        for (const std::string& chunk : chunks) benchmark::DoNotOptimize(lua.Run(chunk));
}
BENCHMARK(BareLuaCalls)->Unit(benchmark::kMicrosecond);

void FiftyConditionsAfterAChange(benchmark::State& state) {
    engine::Engine engine;
    engine.scenes.Create("Story");
    auto& sync = engine.Create("Story").Add<game::GvlDialogueSync>();
    sync.player = engine.Create("Trainer").Add<game::MPlayerController>().GetObject();
    for (int i = 0; i < conditionCount; ++i) sync.conditions.emplace_back().condition = ConditionText(i);
    engine.RunFrame(0);
    sync.TrackQuestVariables();
    int64_t score = 0;
    AllocationCounter allocations(state);
    // The score runs 1, 2 and so on to 49, then 0 again. It never repeats the value before it, so
    // each Set is a real change, and one comparison of the fifty holds.
    for (auto _ : state) engine.Get<engine::Dialogue>().Set("score", ++score % conditionCount);
}
BENCHMARK(FiftyConditionsAfterAChange)->Unit(benchmark::kMicrosecond);

/// The whole scene of a player who stands still with the controls on the screen, without network and window.
void QuietFrameOfAPlayer(benchmark::State& state) {
    // The sink and the prefs are replaced before the engine exists, so that its start already uses
    // the replacements.
    EngineConsole::SetSink([](const ConsoleEntry&) {});
    Prefs::SetImplementation(std::make_unique<DummyPrefs>());
    {
        // The block destroys the engine before the sink is reset, so that what it logs while
        // closing is dropped too.
        engine::Engine engine({.content = Platform::Current().contentPath});
        game::Start(engine);
        RuntimeSettings::Instance().projectID.clear();
        engine.scenes.LoadNow("Client");
        game::MPlayerController& trainer = *engine.scenes.FindFirst<game::MPlayerController>();
        // Called directly, as there is no connection that could bring the answer.
        trainer.LoginSuccess("420,1.98,465", "Mira", "0x0");
        engine.scenes.FindFirst<game::SunController>()->SetEnabled(false);  // nightfall is a change
        game::Show(trainer.mobileCanvas, true);
        // Ten seconds of the game, for what the start and the login have set going to come to
        // rest.
        for (int i = 0; i < 600; ++i) engine.RunFrame(1.0 / 60);
        AllocationCounter allocations(state);
        for (auto _ : state) engine.RunFrame(1.0 / 60);
    }
    EngineConsole::SetSink({});
}
BENCHMARK(QuietFrameOfAPlayer)->Unit(benchmark::kMicrosecond);

}  // namespace
