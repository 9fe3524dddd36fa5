#pragma once

#include <array>
#include <map>
#include <string>
#include <vector>

#include "engine/engine.h"

namespace tessary::engine {
struct AudioClip;
class AudioSource;
}  // namespace tessary::engine

namespace tessary::game {

/// Announces the moves of a battle, alternating between the banners "Notif" and "Notif2" below it, and plays a sound
/// for each move. A scene has one.
class BattleNotificationsManager : public engine::Component {
public:
    static const engine::ClassInfo& Class();
    void OnWake() override;

    /// Shows a banner. The type is the element of the move, and an unknown one is displayed as "Neutral".
    void ShowNotification(const std::string& type, const std::string& gvlName, const std::string& moveName);
    void TestAllNotifications();
    void TestNotification();

    /// Returns the asset at a path, or none. The capitals and spaces in its name may differ from those in the path.
    template <class T>
    engine::Ref<T> LoadResourceWithCaseVariations(std::string_view path) const {
        for (const std::string& spelling : SpellingsOf(path))
            if (const engine::Ref<T> found = GetEngine().assets.Load<T>(spelling)) return found;
        return nullptr;
    }

    bool IsPlayingSound() const;

private:
    struct Slot {
        engine::Ref<engine::SceneObject> banner;
        Vector3 position{0, 0, 0};
        engine::RoutineHandle showing;
    };
    /// The variations of one move's sound. None is repeated before all have been played.
    struct SoundSet {
        std::vector<engine::Ref<engine::AudioClip>> all, unplayed;
    };

    static std::vector<std::string> SpellingsOf(std::string_view path);
    void Preload();
    void FindSlots();
    void PlayMoveSound(const std::string& moveName);
    engine::Routine PopUp(engine::Ref<engine::SceneObject> banner);
    engine::Routine ShowSamples();

    std::array<Slot, 2> slots_;
    size_t currentNotifIndex_ = 0;
    std::map<std::string, SoundSet> sounds_;
    engine::Ref<engine::AudioSource> audioSource_;
};

}  // namespace tessary::game
