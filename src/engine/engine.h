#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/assets.h"
#include "engine/clock.h"
#include "engine/frame_loop.h"
#include "engine/scenes.h"

namespace tessary::engine {

class Lifecycle;

struct EngineSettings {
    /// The folder with scenes, templates and assets, usually Platform::Current().contentPath; none when empty. Its file
    /// project.json lists "scenes", whose places are their build indices, and "preloaded", see Assets::Preload. The
    /// form of the others is shown in content_file.h.
    std::string content;
    double fixedTimeStep = 0.02;  ///< 0 for no fixed steps
    double maximumDeltaTime = 1.0 / 3;
};

/// An Engine is one running game: it owns the scenes, objects and assets, and runs the frames. Engines have no global
/// state, so one process can hold several. Use it on the main thread only.
class Engine {
public:
    explicit Engine(EngineSettings settings = {});
    ~Engine();  ///< ends the game if it is still running
    Engine(const Engine&) = delete;
    Engine& operator=(const Engine&) = delete;

    Clock clock;
    Scenes scenes;
    Assets assets;

    /// Creates an object without a parent in the active scene. If no scene is loaded, the object is kept across loads.
    SceneObject& Create(std::string name);

    /// Runs the next frame, which begins the given number of real seconds after the last one. Returns false if the game
    /// has ended. Do not call it within a frame or a callback.
    bool RunFrame(double seconds);
    /// Runs frames in real time, at the platform's target frame rate, until the game ends.
    void Run();
    /// Ends the game after the running frame: calls OnQuit on all components that have woken, then destroys all
    /// objects and assets.
    void Quit() { isQuitting_ = true; }
    bool IsRunning() const { return isRunning_; }

    FrameLoop GetFrameLoop() const { return *frameLoop_; }
    FrameLoop DefaultFrameLoop();
    void SetFrameLoop(FrameLoop loop);  ///< takes effect in the next frame

    /// Returns the engine's only instance of a service, such as its physics. A service is a plain class whose
    /// constructor takes the Engine&. It is created on first use. Services are destroyed with the engine, after all
    /// objects and assets, in reverse order of their creation.
    template <class T>
    T& Get() {
        if (T* found = Find<T>()) return *found;
        auto made = std::make_shared<T>(*this);
        services_.push_back({&serviceKey<T>, made});
        return *made;
    }
    /// Like Get, but does not create the service. Returns null until Get has been called for it.
    template <class T>
    T* Find() const {
        for (const Service& service : services_)
            if (service.key == &serviceKey<T>) return static_cast<T*>(service.instance.get());
        return nullptr;
    }

private:
    friend class Assets;
    friend class Scenes;
    struct Project;
    template <class T>
    static inline char serviceKey;  ///< its address identifies the class
    struct Service {
        const char* key;
        std::shared_ptr<void> instance;
    };

    Engine(const EngineSettings& settings, Project project);
    void RunSteps(const FrameLoop& steps);
    void RunStep(const FrameStep& step);
    void End();

    std::unique_ptr<Lifecycle> lifecycle_;
    std::shared_ptr<const FrameLoop> frameLoop_;  ///< replaced but never changed, because a frame may be running
    std::vector<Service> services_;
    bool isQuitting_ = false;
    bool isRunning_ = true;
};

/// Where Instantiate puts a copy. Position and rotation are in the world; by default, the copy keeps the source's local
/// ones.
struct Placement {
    std::optional<Vector3> position;
    std::optional<Quaternion> rotation;
    Ref<Transform> parent;  ///< if none, the copy is a root of the active scene
};

/// Copies a template or a scene object, with components, children and stored fields. References inside the source point
/// into the copy. An active copy has woken when this returns. An inactive one runs no callback before it is activated.
SceneObject& Instantiate(const Ref<SceneObject>& source, const Placement& placement = {});

}  // namespace tessary::engine
