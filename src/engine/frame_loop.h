#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

/// The frame loop is a list of sub-loops, each a list of steps, which the engine runs in order. To run your own work in
/// every frame, insert a step and set the loop again:
///
///     FrameLoop loop = engine.GetFrameLoop();
///     FrameLoop& update = FindStep(loop, FrameSteps::Update)->steps;
///     update.insert(FindStep(update, FrameSteps::ComponentUpdate), {"Receive", [&] { Receive(); }});
///     engine.SetFrameLoop(loop);
namespace tessary::engine {

struct FrameStep {
    FrameStep(std::string_view name, std::function<void()> run = {}) : name(name), run(std::move(run)) {}  // NOLINT

    std::string name;                   ///< identifies the step in its list
    std::function<void()> run;          ///< may be empty
    std::vector<FrameStep> steps;       ///< run after it, in order
    std::function<bool()> repeatWhile;  ///< repeats the step while it returns true; if empty, the step runs once
};
using FrameLoop = std::vector<FrameStep>;

/// Returns the step with this name, or end().
FrameLoop::iterator FindStep(FrameLoop& steps, std::string_view name);

/// The engine's own sub-loops and steps, in their order.
namespace FrameSteps {
inline constexpr std::string_view FrameStart = "FrameStart";
inline constexpr std::string_view Input = "Input";  ///< updates the state of keys and pointer for this frame
inline constexpr std::string_view PostedWork =
    "PostedWork";  ///< work that other threads have posted to the main thread
inline constexpr std::string_view SceneLoading = "SceneLoading";  ///< loaded scenes wake

inline constexpr std::string_view FixedUpdate = "FixedUpdate";  ///< once for each fixed step
inline constexpr std::string_view ComponentFixedUpdate = "ComponentFixedUpdate";
inline constexpr std::string_view Physics = "Physics";
inline constexpr std::string_view DelayedFixedWork = "DelayedFixedWork";  ///< routines that wait for a fixed step

inline constexpr std::string_view Update = "Update";
inline constexpr std::string_view ComponentUpdate = "ComponentUpdate";
inline constexpr std::string_view DelayedTasks = "DelayedTasks";  ///< all other routines

inline constexpr std::string_view PreLateUpdate = "PreLateUpdate";
inline constexpr std::string_view ComponentLateUpdate = "ComponentLateUpdate";

inline constexpr std::string_view FrameEnd = "FrameEnd";
inline constexpr std::string_view Drawing = "Drawing";
inline constexpr std::string_view EndOfFrameWaits = "EndOfFrameWaits";
inline constexpr std::string_view Destruction = "Destruction";
}  // namespace FrameSteps

}  // namespace tessary::engine
