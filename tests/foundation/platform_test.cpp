#include "foundation/platform.h"

#include <gtest/gtest.h>

#include "foundation/errors.h"
#include "foundation/settings/development_settings.h"

namespace tessary {
namespace {

TEST(PlatformTest, FindsTheContentOfTheRepositoryAndItsDevelopmentSecret) {
    EXPECT_EQ(Platform::Current().contentPath, std::filesystem::path(TESSARY_SOURCE_DIR) / "content");
    EXPECT_EQ(DevelopmentSettings::Load().LocalDevelopmentSecret.size(), 17u);
    EXPECT_THROW(DevelopmentSettings::Load("nowhere.json"), IOException);
}

}  // namespace
}  // namespace tessary
