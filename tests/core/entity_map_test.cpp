#include "core/entity_map.h"

#include <gtest/gtest.h>

#include <map>

#include "core/entity_ids.h"
#include "foundation/errors.h"
#include "tests/support/random_input.h"

namespace tessary {
namespace {

TEST(EntityMap, BehavesLikeAMap) {
    RandomInput random;
    EntityMap<std::string> map;
    std::map<uint32_t, std::string> model;
    for (int step = 0; step < 100'000; ++step) {
        const bool isSmall = step / 10'000 % 2 == 0;  // grows and shrinks
        const Entity entity(static_cast<uint16_t>(random.Below(isSmall ? 20 : 3000)),
                            static_cast<uint8_t>(random.Below(3)), random.Below(50) == 0);
        const uint32_t key = entity.Packed();
        const std::string value = ToText(step);
        switch (random.Below(isSmall ? 5 : 4)) {
            case 0:
                map.Set(entity, value);
                model[key] = value;
                break;
            case 1:
                map[entity] += 'x';
                model[key] += 'x';
                break;
            case 2:
                ASSERT_EQ(map.Contains(entity), model.contains(key));
                ASSERT_EQ(map.Find(entity) ? *map.Find(entity) : "", model.contains(key) ? model[key] : "");
                break;
            case 3:
                ASSERT_EQ(map.Take(entity), model.contains(key) ? model[key] : "");
                model.erase(key);
                break;
            case 4:
                ASSERT_EQ(map.Remove(entity), model.erase(key) == 1);
                if (random.Below(1000) == 0) {
                    map.Clear();
                    model.clear();
                }
                break;
        }
        ASSERT_EQ(map.Count(), model.size());
    }
    std::map<uint32_t, std::string> content;
    for (const auto& [entity, value] : map) content[entity.Packed()] = value;
    EXPECT_EQ(content, model);
}

template <class Step>
std::string FailureOf(Step step) {
    try {
        step();
        return "";
    } catch (const Exception& exception) {
        return exception.Message();
    }
}

TEST(EntityIDGenerator, UsesFreshIndicesFirst) {
    constexpr bool relative = Entity::Relative;
    EntityIDGenerator ids(Entity::ClientInitialIndex, Entity::MaxID, relative);
    EXPECT_EQ(ids.GetEntity(), Entity(32768, 0, relative));
    EXPECT_EQ(ids.GetEntity(), Entity(32769, 0, relative));
    ids.ReleaseEntity({32769, 0, relative});
    ids.ReleaseEntity({32768, 0, relative});
    for (int i = 2; i < 32767; ++i) ASSERT_EQ(ids.GetEntity()->Index, 32768 + i);
    EXPECT_EQ(ids.GetEntity(), Entity(32769, 1, relative));  // in the order of their release
    EXPECT_EQ(ids.GetEntity(), Entity(32768, 1, relative));
    EXPECT_EQ(ids.GetEntity(), std::nullopt);
    ids.ReleaseEntity({40000, 15, relative});
    EXPECT_EQ(ids.GetEntity(), Entity(40000, 0, relative));
    ids.Reset();
    EXPECT_EQ(ids.GetEntity(), Entity(32768, 0, relative));
}

TEST(EntityIDGenerator, ErrorsNameTheirCause) {
    EntityIDGenerator ids(100, 200, Entity::Relative);
    for (int i = 0; i < 10; ++i) ids.GetEntity();
    ids.ReleaseEntity({105, 0, Entity::Relative});
    const std::pair<std::function<void()>, std::string> cases[] = {
        {[&] {
             ids.ReleaseEntity({99, 2, Entity::Relative});
         },
         "trying to recycle invalid ID: 99(2) < 100"},
        {[&] {
             ids.ReleaseEntity({201, 0, Entity::Relative});
         },
         "trying to recycle invalid ID: 201 > 200"},
        {[&] {
             ids.ReleaseEntity({110, 0, Entity::Relative});
         },
         "trying to recycle invalid ID: 110 not assigned"},
        {[&] {
             ids.ReleaseEntity({105, 0, Entity::Relative});
         },
         "trying to recycle invalid ID: 105 already released"},
        {[&] {
             ids.ReleaseEntity({101, 0, Entity::Absolute});
         },
         "trying to recycle incorrect type of entity. Expected relative got absolute "},
        {[] { EntityIDGenerator(0, 5, false); }, "can not use startID == 0"},
        {[] { EntityIDGenerator(1, 65535, false); }, "endID: 65535 is greater than MaxID: 65534"},
        {[] { EntityIDGenerator(5, 4, false); },
         "invalid startID: 5 and endID: 4 -- endID should be greater than or equal to startID"},
    };
    for (const auto& [step, message] : cases) EXPECT_EQ(FailureOf(step), message);
}

}  // namespace
}  // namespace tessary
