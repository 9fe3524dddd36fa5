/*
 * Checks that the content folder lies directly inside the repository, recognised by its
 * CMakePresets.json, and that development settings load from their default file but throw for a
 * missing one.
 */
#include "foundation/platform.h"

#include <gtest/gtest.h>

#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/settings/development_settings.h"

namespace tessary {
namespace {

TEST(PlatformTest, FindsTheContentOfTheRepositoryAndItsDevelopmentSecret) {
    EXPECT_TRUE(std::filesystem::exists(Platform::Current().contentPath.parent_path() / "CMakePresets.json"));
    const std::string secret = DevelopmentSettings::Load().LocalDevelopmentSecret;
    // Searching the raw file for the loaded value avoids writing the secret into the test.
    EXPECT_NE(ReadFile(DevelopmentSettings::DefaultPath()).find("\"LocalDevelopmentSecret\": \"" + secret + '"'),
              std::string::npos);
    EXPECT_THROW(DevelopmentSettings::Load("nowhere.json"), IOException);
}

}  // namespace
}  // namespace tessary
