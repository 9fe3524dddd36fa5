#pragma once

#include <span>
#include <string>

#include "engine/engine.h"
#include "engine_extras/screen/controls.h"
#include "engine_extras/screen/text_label.h"

/// The game's screens, filled with sample data so that they can be shown without a running game. The gallery and the
/// display tests and benchmarks use them.
///
///     const Page page(engine, "screens/Client");
///     FillBattle(page);
namespace tessary::gallery {

/// A copy of a template in content/screens, without the game's scripts. The destructor destroys the copy and ends any
/// conversation. Paths are relative to the canvas, and an unknown path throws.
class Page {
public:
    Page(engine::Engine& engine, std::string_view path);
    Page(const Page&) = delete;
    ~Page();

    engine::SceneObject& operator[](std::string_view path) const;
    void Hide(std::string_view path) const;

    // Each of these activates the object and all its parents.
    engine::SceneObject& Show(std::string_view path) const;
    void Write(std::string_view path, std::string_view text) const;
    void Type(std::string_view path, std::string_view text) const;
    void Fill(std::string_view path, float value) const;
    void SetSprite(std::string_view path, std::string_view sprite) const;
    engine::Control& ControlAt(std::string_view path) const;
    void Focus(std::string_view path) const;

    /// Adds the component to the canvas.
    template <class T>
    void AddIfMissing() const {
        if (!canvas_->Get<T>()) canvas_->Add<T>();
    }
    /// Copies an object to the end of a list, and returns the path of the copy.
    std::string Append(std::string_view source, const std::string& list, const std::string& name) const;
    /// Places a label in the world, in the colours of the names and damage numbers over a head.
    engine::TextLabel& AddLabel(std::string text, const Vector3& place) const;
    /// Returns the point `height` above the first active object of that name, or a point out of sight if there is none.
    Vector3 Over(std::string_view name, float height) const;

private:
    engine::Ref<engine::SceneObject> holder_, canvas_;
};

/// One screen of the gallery: its template, and the function that fills it.
struct ScreenShow {
    std::string_view name, path;
    std::string_view view;  ///< the name of the `View` behind the screen
    void (*fill)(const Page& page);
};

/// All screens, in the order in which the gallery shows them.
extern const std::span<const ScreenShow> screenShows;

/// Fills "screens/Client" as it looks during a fight.
void FillBattle(const Page& page);
/// Starts a real conversation on "screens/Client". When it is over, the tracker shows its quest, and the Talk button
/// starts it again.
void FillTalk(const Page& page);

}  // namespace tessary::gallery
