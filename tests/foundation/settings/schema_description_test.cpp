/*
 * Checks the text form of a field mask and the order of schema assets.
 */
#include "foundation/settings/schema_description.h"

#include <gtest/gtest.h>

namespace tessary {
namespace {

TEST(SchemaDescription, FieldMasksAreThirtyTwoDigits) {
    EXPECT_EQ(SyncedComponent{.FieldMasks = 5}.FieldMasksString(), std::string(29, '0') + "101");
    // The mask is signed, yet it is printed bit by bit: -1 has all 32 bits set and shows no minus
    // sign.
    EXPECT_EQ(SyncedComponent{.FieldMasks = -1}.FieldMasksString(), std::string(32, '1'));
}

TEST(SchemaDescription, AssetsAreOrderedByIdentifier) {
    const SchemaAsset first{.identifier = "a"};
    const SchemaAsset second{.identifier = "b"};
    EXPECT_LT(first.CompareTo(&second), 0);
    EXPECT_GT(second.CompareTo(&first), 0);
    // Null compares as equal, not as smaller.
    EXPECT_EQ(second.CompareTo(nullptr), 0);
}

}  // namespace
}  // namespace tessary
