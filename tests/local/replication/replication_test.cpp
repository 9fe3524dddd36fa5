#include "world.h"

namespace tessary::local {

TEST(Replication, EverybodySeesTheSameWorld) {
    World world;
    TestClient& anna = world.AddClient();
    TestClient& ben = world.AddClient();
    world.Connect(anna);
    world.Connect(ben);
    ASSERT_TRUE(world.RunUntil([&] { return anna.core->IsConnected() && ben.core->IsConnected(); }));

    const Entity entity = Create(anna, 7);
    EXPECT_TRUE(world.RunUntil([&] { return ben.entities.Count() == 2; }));
    ComponentRecord records[] = {Number(8)};
    anna.core->UpdateComponents(entity, records);
    EXPECT_TRUE(world.RunUntil([&] {
        for (auto& [id, components] : ben.entities)
            if (ben.NumberOf(id) == 8) return true;
        return false;
    }));
}

}  // namespace tessary::local
