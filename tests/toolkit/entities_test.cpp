#include "tests/toolkit/network_fixture.h"

namespace tessary {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class EntitiesTest : public NetworkTest {};

TEST_F(EntitiesTest, WhatOneSceneMakesAppearsInTheOtherChangesHandsAndGoes) {
    AddTemplate("lamb");
    TestGame &anna = Join(), &bert = Join();
    const Sync original = anna.Spawn("lamb", {1, 2, 3});
    ASSERT_TRUE(RunUntil([&] { return bool(bert.First("lamb")); }));
    const Sync copy = bert.First("lamb");
    EXPECT_EQ(copy->GetTransform().Position(), Vector3(1, 2, 3));
    EXPECT_EQ(copy->Name(), "[network] lamb");
    EXPECT_FALSE(copy->HasStateAuthority());

    EXPECT_TRUE(copy->RequestAuthority(AuthorityType::Full));
    ASSERT_TRUE(RunUntil([&] { return copy->HasStateAuthority(); }));
    EXPECT_EQ(copy->Name(), "lamb");
    EXPECT_FALSE(original->HasStateAuthority());

    engine::Destroy(copy->GetObject());
    EXPECT_TRUE(RunUntil([&] { return !original; }));
}

}  // namespace
}  // namespace tessary
