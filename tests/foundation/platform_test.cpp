#include "foundation/platform.h"

#include <gtest/gtest.h>

#include "foundation/errors.h"
#include "foundation/settings/development_settings.h"

namespace tessary {
namespace {

TEST(PlatformTest, FindsTheContentOfTheRepositoryAndItsDevelopmentSecret) {
    EXPECT_TRUE(std::filesystem::exists(Platform::Current().contentPath.parent_path() / "CMakePresets.json"));
    EXPECT_NE(DevelopmentSettings::Load().LocalDevelopmentSecret, "");
    EXPECT_THROW(DevelopmentSettings::Load("nowhere.json"), IOException);
}

}  // namespace
}  // namespace tessary
