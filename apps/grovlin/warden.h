/*
 * Runs the outing from one routine that repeats after a pause of 0.1 seconds. Each round steers
 * the companion, then checks every item against every trainer, then adds at most one item while
 * fewer than five were found. The companion and the items are both created from registered
 * templates and set on the terrain, so the scene needs a Terrain before this component starts.
 */
#pragma once

#include "apps/grovlin/outing.h"
#include "apps/output.h"
#include "engine/describe.h"
#include "engine_extras/looks/terrain.h"
#include "schema/project/templates.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary::outing {

/// Plays the game server's part: a companion follows the first trainer, and items lie about until a trainer reaches
/// them.
class Warden final : public engine::Component {
public:
    static const engine::ClassInfo& Class() {
        static const engine::ClassInfo info = engine::Describe<Warden, Component>("Outing.Warden");
        return info;
    }
    void OnStart() override { StartRoutine(Watch()); }

private:
    static constexpr size_t ItemCount = 5;

    engine::Routine Watch() {
        companion_ = Spawn(templates::creatureA1, middle + Vector3(0, 0, -2));
        NameOf(*companion_) = "Sprig";
        for (;;) {
            const auto trainers = GetEngine().scenes.FindAll<game::MPlayerController>();
            WalkToward(*companion_, trainers.empty() ? middle : trainers.front()->GetTransform().Position(),
                       /*pace*/ 0.55f, /*gap*/ 2);
            // The list is taken before the handovers, so an item picked up in this round still
            // counts and is replaced in a later one.
            const auto items = GetEngine().scenes.FindAll<game::GrovlinItem>();
            for (const auto& item : items)
                for (const auto& trainer : trainers) HandOverIfReached(*item, *trainer);
            if (items.size() < ItemCount) ScatterItem();
            co_await engine::Seconds(0.1);
        }
    }

    static void HandOverIfReached(game::GrovlinItem& item, const game::MPlayerController& trainer) {
        if (item.taken || !SyncOf(item).HasStateAuthority() || !(Distance(trainer, item) < 0.7f)) return;
        // Set before the release, so that a second trainer within reach in the same round is
        // turned away.
        item.taken = true;
        Say("{0} picks up: {1}", NameOf(trainer), item.itemName);
        SyncOf(item).ReleaseInstance();
    }

    /// Turning by the golden angle spreads them evenly.
    void ScatterItem() {
        // The increment comes first, so the first item has number 1: angle 2.4, distance 7, about
        // (-5.2, +4.7) from the middle. Every third lies at 4.2 instead.
        const float angle = 2.4f * static_cast<float>(++scattered_), distance = reach * (scattered_ % 3 ? 1 : 0.6f);
        Spawn(scattered_ % 2 ? templates::labelledItem : templates::pickupItem,
              middle + distance * Vector3(std::cos(angle), 0, std::sin(angle)));
    }

    engine::Ref<TessarySync> Spawn(std::string_view templateId, Vector3 position) const {
        // Replaces the caller's height; only x and z count.
        position.y = GetEngine().scenes.FindFirst<engine::Terrain>()->Height(position.x, position.z);
        return GetEngine()
            .Get<TessarySyncConfigRegistry>()
            .TryGetFromAssetId(templateId)
            ->GetInstance({.position = position});
    }

    engine::Ref<TessarySync> companion_;
    uint32_t scattered_ = 0;
};

}  // namespace tessary::outing
