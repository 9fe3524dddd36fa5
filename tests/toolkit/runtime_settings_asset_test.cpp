#include "toolkit/runtime_settings_asset.h"
#include "foundation/platform.h"
#include "tests/support/engine_fixture.h"

namespace tessary::engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Key;
class AssetFiles : public EngineTest {
protected:
    AssetFiles() { RegisterClasses({&RuntimeSettingsAsset::Class()}); }
};

TEST_F(AssetFiles, TheRuntimeSettingsAreReadWithFormerNames) {
    WriteContent("project", R"({"preloaded": ["settings/runtime", "settings/second", "settings/missing"]})");
    WriteContent("settings/runtime", R"({"class": "Tessary.RuntimeSettings", "localPort": 5, "allowLocal": false,
        "transportType": "TCPOnly", "versionInfo": {"sdk": "2.1"}, "schemas": [{"raw": "a"}, {"raw": "b"}]})");
    WriteContent("settings/second", R"({"class": "Tessary.RuntimeSettings"})");
    Restart();
    EXPECT_THAT([&] { engine->assets.Preload(); },
                testing::ThrowsMessage<ContentException>(HasSubstr("settings/missing")));
    const tessary::RuntimeSettings& settings = tessary::RuntimeSettings::Instance();
    EXPECT_EQ(settings.localWorldUDPPort, 5);
    EXPECT_FALSE(settings.localDevelopmentMode);
    EXPECT_EQ(settings.transportType, tessary::TransportType::TCPOnly);
    EXPECT_EQ(settings.versionInfo->sdk, "2.1");
    EXPECT_EQ(settings.CombinedSchemaText, "a\nb");
    EXPECT_THAT(engine->assets.LoadAll<Asset>("settings"), ElementsAre(Key("settings/runtime")));
    engine.reset();
    EXPECT_EQ(tessary::RuntimeSettings::InstanceUnsafe(), nullptr);
}

TEST_F(AssetFiles, TheGamesSettingsAreValid) {
    Engine game({.content = Platform::Current().contentPath});
    game.assets.Preload();
    EXPECT_TRUE(tessary::RuntimeSettings::InstanceUnsafe());
    EXPECT_THAT(console, IsEmpty());
}

}  // namespace
}  // namespace tessary::engine
