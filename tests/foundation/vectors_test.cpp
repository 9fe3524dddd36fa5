/*
 * Checks range tests, narrowing to 32-bit floats, normalizing, projection and text output of the
 * vector types with small values computed by hand.
 */
#include "foundation/vectors.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "foundation/errors.h"
#include "foundation/text.h"

namespace tessary {
namespace {

TEST(Vector3dTest, RangeAndNarrowing) {
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();
    EXPECT_TRUE(Vector3d(10, -10, 0).IsWithinRange(10));
    EXPECT_FALSE(Vector3d(10.000001, 0, 0).IsWithinRange(10));
    // Comparisons with NaN are false, so a NaN component or range must count as outside.
    EXPECT_FALSE(Vector3d(0, nan, 0).IsWithinRange(10));
    EXPECT_FALSE(Vector3d(0, 0, 0).IsWithinRange(nan));

    EXPECT_EQ(Vector3d(0.1, 2, -3.4028234663852886e38).ToCoreVector3(), Vector3(0.1f, 2, -3.4028234663852886e38f));
    EXPECT_TRUE(std::isnan(Vector3d(0, 0, nan).ToCoreVector3().z));
    // Y and Z both exceed the float maximum of about 3.4e38, and the message names Y, the first of
    // them.
    try {
        Vector3d(0, 1e39, 1e40).ToCoreVector3();
        FAIL();
    } catch (const OverflowException& error) {
        EXPECT_EQ(error.Message(), "Cannot convert vector3d to vector3, component Y is overflowing 32-bits (1e+39)");
    }
}

TEST(Vector4dTest, NormalizeAndProject) {
    EXPECT_EQ(Vector4d(1e-6, 0, 0, 0).normalized(), Vector4d::zero);
    EXPECT_EQ(Vector4d(3, 0, 4, 0).normalized(), Vector4d(0.6, 0, 0.8, 0));
    // The dot product 8 divided by the squared length 4 is 2, and 2 times (0, 0, 0, 2) gives (0,
    // 0, 0, 4).
    EXPECT_EQ(Vector4d::Project({1, 2, 3, 4}, {0, 0, 0, 2}), Vector4d(0, 0, 0, 4));
}

TEST(VectorsTest, DefaultsAreZeroAndTextsNameTheComponentsInOrder) {
    EXPECT_EQ(ToText(Quaternion{}), "(0, 0, 0, 0)");
    EXPECT_EQ(ToText(Quaternion(4, 1, 2, 3.5f)), "(1, 2, 3.5, 4)");
    EXPECT_EQ(ToText(Vector3(1, 2.5f, 3)), "(1, 2.5, 3)");
}

}  // namespace
}  // namespace tessary
