// What the screen adds to a frame, and what making sounds costs.
#include "engine_extras/screen/screen.h"
#include "bench/support.h"
#include "display/window.h"
#include "engine_extras/sound/audio_clip.h"
#include "engine_extras/sound/synthesiser.h"
#include "foundation/platform.h"
#include "game/classes.h"
#include "local/exhibits/screens.h"

namespace tessary {
namespace {

engine::EngineSettings WithContent() {
    game::RegisterGameClasses();
    return {.content = Platform::Current().contentPath};
}

/// Without a window: the event system lays the battle's screen out and looks under the pointer.
void ScreenLogic(benchmark::State& state) {
    engine::Engine engine(WithContent());
    const gallery::Page page(engine, "screens/Client");
    gallery::FillBattle(page);
    for (int i = 0; i < 3; ++i) engine.RunFrame(0.016);
    state.counters["elements"] = static_cast<double>(engine.Get<engine::Screen>().LayOut().size());
    AllocationCounter allocations(state);
    for (auto _ : state) engine.RunFrame(0.016);
}
BENCHMARK(ScreenLogic)->Unit(benchmark::kMicrosecond);

/// A picture of an empty world, without and with that screen.
void ScreenPicture(benchmark::State& state) {
    engine::Engine engine(WithContent());
    engine::Window& window = engine.Get<engine::Window>();
    if (!window.Open({.isOffscreen = true})) return state.SkipWithError("no window");
    std::optional<gallery::Page> page;
    if (state.range(0)) gallery::FillBattle(page.emplace(engine, "screens/Client"));
    engine.RunFrame(0.016);
    window.TakePicture();
    AllocationCounter allocations(state);  // one is the picture itself
    for (auto _ : state) benchmark::DoNotOptimize(window.TakePicture());
}
BENCHMARK(ScreenPicture)->Arg(0)->Arg(1)->Iterations(50)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

void Synthesise(benchmark::State& state, const char* path) {
    engine::Engine engine(WithContent());
    const engine::AudioClip& clip = *engine.assets.Load<engine::AudioClip>(path);
    for (auto _ : state) benchmark::DoNotOptimize(MakeSamples(clip));
    state.counters["seconds"] = clip.Length();
}
BENCHMARK_CAPTURE(Synthesise, music, "Music/DefaultBGM")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Synthesise, effect, "SFX/victory")->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessary
