/*
 * Pins down the rules of the small identifier types: authority sets, channel and client ids,
 * entities, and simulation frames. Authority is checked over every pair of its four values by
 * tables, the others at their limits, where versions wrap and index ranges change meaning. Several
 * operations refuse mixed or unknown values by throwing, so the cases compare the exception's text
 * as well as results.
 */
#include "foundation/net/ids.h"

#include <gtest/gtest.h>

#include "foundation/errors.h"
#include "foundation/net/entity.h"
#include "foundation/net/simulation_frame.h"

namespace tessary {
namespace {

// An empty result means that nothing was thrown. Exceptions of unrelated types pass through and
// fail the case.
template <class Call>
std::string MessageOf(Call&& call) {
    try {
        call();
    } catch (const Exception& error) {
        return error.Message();
    }
    return "";
}

TEST(AuthorityTypeTest, SetOperations) {
    using enum AuthorityType;
    // The tables below are indexed by position in this array, so its order must match their rows
    // and columns.
    constexpr AuthorityType all[] = {None, State, Input, Full};
    // Rows: the authority that the question is put to. Columns: the one that it is about.
    constexpr bool contains[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 1, 1, 1}};
    // State and Full may transfer anything, Input only itself, and None nothing.
    constexpr bool canTransfer[4][4] = {{0, 0, 0, 0}, {1, 1, 1, 1}, {0, 0, 1, 0}, {1, 1, 1, 1}};
    constexpr AuthorityType rest[4][4] = {
        {None, None, None, None}, {State, None, State, None}, {Input, Input, None, None}, {Full, Input, State, None}};
    for (int a = 0; a < 4; ++a)
        for (int b = 0; b < 4; ++b) {
            SCOPED_TRACE(ToText(all[a]) + " " + ToText(all[b]));
            EXPECT_EQ(Contains(all[a], all[b]), contains[a][b]);
            EXPECT_EQ(CanTransfer(all[a], all[b]), canTransfer[a][b]);
            EXPECT_EQ(Subtract(all[a], all[b]), rest[a][b]);
        }
    const auto unknown = static_cast<AuthorityType>(4);
    // An unknown second value is not noticed when the first is State. With Full it is, and the
    // exception then names "other".
    EXPECT_EQ(Subtract(State, unknown), State);
    for (const auto& [a, b, name] : {std::tuple(unknown, None, "authorityType"), std::tuple(Full, unknown, "other")}) {
        try {
            Subtract(a, b);
            FAIL();
        } catch (const ArgumentException& error) {
            EXPECT_EQ(error.Message(), "Unsupported AuthorityType");
            EXPECT_EQ(error.ParamName(), name);
        }
    }
}

TEST(IdsTest, LimitsAndNames) {
    EXPECT_TRUE(ChannelID(14).IsValid());
    EXPECT_FALSE(ChannelID(15).IsValid());
    EXPECT_EQ(AsString(MessageType::EcsWorldUpdate), "EcsWorldUpdate");
    EXPECT_THROW(AsString(static_cast<MessageType>(9)), ArgumentOutOfRangeException);
    EXPECT_EQ(ToText(ConnectionCloseReason::SocketClosedByPeer), "SocketClosedByPeer");
    EXPECT_EQ(ToText(ClientID(4294967295)), "4294967295");
}

TEST(EntityTest, ComparesOnlyWithItsOwnKind) {
    const Entity relative(12, 3, Entity::Relative), absolute(12, 3, Entity::Absolute);
    // Equals answers false across kinds, whereas the operators throw and name the left operand's
    // kind as the expected one.
    EXPECT_FALSE(relative.Equals(absolute));
    EXPECT_EQ(MessageOf([&] { (void)(relative == absolute); }), "expected relative entityID, got absolute 12");
    EXPECT_EQ(MessageOf([&] { (void)(absolute != relative); }), "expected absolute entityID, got relative 12");
    EXPECT_NE(relative, Entity(12, 4, Entity::Relative));
    // CompareTo accepts both kinds. The index decides first and the version only breaks ties:
    // 12(3) comes before version 4 of 12, but after 11(15).
    EXPECT_LT(relative.CompareTo(Entity(12, 4, Entity::Absolute)), 0);
    EXPECT_GT(relative.CompareTo(Entity(11, 15, Entity::Relative)), 0);
}

TEST(EntityTest, Values) {
    EXPECT_EQ(ToText(Entity(12, 3, Entity::Relative)), "12(3)");
    EXPECT_EQ(ToText(Entity(12, 0, Entity::Absolute)), "12");
    // Versions run from 0 to 15, so the one after 15 wraps to 0.
    EXPECT_EQ(Entity(1, 15, Entity::Relative).NextVersion(), 0);
    EXPECT_FALSE(Entity(0, 5, Entity::Relative).IsValid());
    // Indexes from 32768 up belong to entities created by a client; 32767 is the last one below.
    EXPECT_FALSE(Entity(32767, 0, Entity::Relative).IsClientCreated());
    EXPECT_TRUE(Entity(32768, 0, Entity::Relative).IsClientCreated());
    // Unsigned factors make the product wrap modulo 2^32, where signed overflow would be
    // undefined.
    EXPECT_EQ(Entity::InvalidRelative.GetHashCode(), static_cast<int32_t>(0x050C5D1Fu * 16777619u * 16777619u));
}

TEST(EntityTest, MergeOfOperations) {
    using enum EntityOperation;
    // The later operation wins, with one exception: an update to something just created remains a
    // creation.
    EXPECT_EQ(Merge(Create, Update), Create);
    EXPECT_EQ(Merge(Create, Destroy), Destroy);
    EXPECT_EQ(Merge(Update, Create), Create);
    EXPECT_EQ(Merge(Destroy, Update), Update);
}

TEST(SimulationFrameTest, TextAndElapsedTime) {
    // The number in brackets is the low byte: 300 - 256 = 44, and -1 becomes 255.
    EXPECT_EQ(ToText(AbsoluteSimulationFrame(300)), "[simframe 300 (44)]");
    EXPECT_EQ(ToText(AbsoluteSimulationFrame::Invalid), "[simframe -1 (255)]");
    EXPECT_EQ(FromElapsedMilliseconds(15), 0);
    EXPECT_EQ(FromElapsedMilliseconds(16), 1);
    // Part frames are dropped toward zero, so -17 gives -1 and not -2.
    EXPECT_EQ(FromElapsedMilliseconds(-17), -1);
}

}  // namespace
}  // namespace tessary
