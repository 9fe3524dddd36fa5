#pragma once

#include "apps/grovlin/outing.h"
#include "engine/describe.h"

namespace tessary::outing {

/// Plays the player's own trainer: walks to the nearest item, and greets each trainer whom he sees.
class Stroller final : public engine::Component {
public:
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Stroller, Component>("Outing.Stroller");
        return info;
    }
    void OnStart() override { StartRoutine(Stroll()); }

private:
    engine::Routine Stroll() {
        for (;;) {
            WalkToward(*this, Goal(), /*pace*/ 0.5f, /*gap*/ 0.3f);
            GreetNewcomers();
            co_await engine::Seconds(0.1);
        }
    }

    /// He leaves an item to whoever is nearer, or all would walk as one. Each sees the others late, so in a close race
    /// the names decide.
    Vector3 Goal() const {
        const auto trainers = GetEngine().scenes.FindAll<game::MPlayerController>();
        engine::Ref<game::GrovlinItem> nearest;
        for (const auto& item : GetEngine().scenes.FindAll<game::GrovlinItem>()) {
            const float distance = Distance(*this, *item);
            const auto hasClaim = [&](const auto& other) {
                const float lead = NameOf(*other) < NameOf(*this) ? 2 : -2;
                return Distance(*other, *item) < distance + lead;
            };
            if (std::ranges::any_of(trainers, hasClaim)) continue;
            if (!nearest || distance < Distance(*this, *nearest)) nearest = item;
        }
        return nearest ? nearest->GetTransform().Position() : middle;
    }

    void GreetNewcomers() {
        std::erase_if(greeted_, [](const auto& trainer) { return !trainer; });
        for (const auto& other : GetEngine().scenes.FindAll<game::MPlayerController>()) {
            if (SyncOf(*other).HasStateAuthority() || std::ranges::count(greeted_, other)) continue;
            greeted_.push_back(other);
            SyncOf(*other).SendOrderedCommand<&game::MPlayerController::Notify>(
                other, MessageTarget::AuthorityOnly,
                Format("{0} hears from {1}: \"Hello!\"", NameOf(*other), NameOf(*this)));
        }
    }

    std::vector<engine::Ref<game::MPlayerController>> greeted_;
};

}  // namespace tessary::outing
