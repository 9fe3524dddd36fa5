#pragma once

#include <functional>

#include "engine/engine.h"
#include "engine_extras/input.h"
#include "engine_extras/screen/rectangle.h"
#include "engine_extras/screen/screen.h"

namespace tessary::engine {

/// Operates the user interface as a player does: through Input, running one frame for each action.
class Hands {
public:
    /// Pass runFrame if a test has several engines or its own clock.
    explicit Hands(Engine& engine, std::function<void()> runFrame = {})
        : input_(engine.Get<Input>()),
          screen_(engine.Get<Screen>()),
          runFrame_(runFrame ? std::move(runFrame) : [&engine] { engine.RunFrame(0.01); }) {}

    void PointAt(const Vector2& point) const {
        input_.ReportPointer(point);
        runFrame_();
    }
    void PointAt(const SceneObject& object) const { PointAt(screen_.BoxOf(*object.Get<Rectangle>()).middle); }
    void Hold(bool isHeld) const {
        input_.mouse.Report(0, isHeld);
        runFrame_();
    }
    template <class Place>
    void Click(const Place& place) const {
        PointAt(place);
        Hold(true);
        Hold(false);
    }
    void Press(Key key) const {
        for (const bool isHeld : {true, false}) {
            input_.ReportKey(key, isHeld);
            runFrame_();
        }
    }
    void Type(std::string_view text) const {
        input_.ReportTyped(text);
        runFrame_();
    }

private:
    Input& input_;
    Screen& screen_;
    std::function<void()> runFrame_;
};

}  // namespace tessary::engine
