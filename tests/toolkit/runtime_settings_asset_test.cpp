/*
 * Checks that runtime settings come out of JSON content files as written: renamed fields, schema
 * definitions, the fallback for a missing schema id, and the settings of the real game. Most tests
 * write their files first and then restart the engine, so that it loads the new content.
 * Preloading makes the settings available through a global instance, which ends with the engine.
 */
#include "toolkit/runtime_settings_asset.h"

#include <nlohmann/json.hpp>

#include "foundation/platform.h"
#include "tests/support/engine_fixture.h"
#include "toolkit/toolkit.h"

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
    // The missing third file makes Preload throw, but the first has been loaded by then and is the
    // instance that the rest of the test looks at. The second, of the same class, must neither
    // replace it nor turn up in LoadAll.
    EXPECT_THAT([&] { engine->assets.Preload(); },
                testing::ThrowsMessage<ContentException>(HasSubstr("settings/missing")));
    const tessary::RuntimeSettings& settings = tessary::RuntimeSettings::Instance();
    EXPECT_EQ(settings.localWorldUDPPort, 5);
    EXPECT_FALSE(settings.localDevelopmentMode);
    EXPECT_EQ(settings.transportType, tessary::TransportType::TCPOnly);
    EXPECT_EQ(settings.versionInfo->sdk, "2.1");
    EXPECT_EQ(settings.CombinedSchemaText, "a\nb");
    EXPECT_THAT(engine->assets.LoadAll<Asset>("settings"), ElementsAre(Key("settings/runtime")));
    // The settings end with the engine, so the reference above must not be used from here on.
    engine.reset();
    EXPECT_EQ(tessary::RuntimeSettings::InstanceUnsafe(), nullptr);
}

TEST_F(AssetFiles, TheDefinitionOfASchemaIsStored) {
    const std::string schemas = R"([{"raw": "a", "identifier": "first", "SchemaDefinition": {"SchemaId": "92f8",
        "ComponentDefinitions": [{"id": 18, "name": "Sheep", "bitMasks": "1", "members": [{"variableName": "wool",
            "generatedVariableName": "Wool", "typeName": "Int", "generatedTypeName": "System.Int32", "bitMask": "1",
            "fieldOffset": 4, "overrides": {"bits": "7"}}], "overrides": {}, "totalSize": 4, "baseComponentName": null,
            "generatedByArchetype": true}],
        "CommandDefinitions": [{"id": 7, "name": "Shear", "members": [], "routing": 2, "totalSize": 0}],
        "ArchetypeDefinitions": [{"id": 1, "name": "_sheep", "lods": [{"level": 1, "items": [{"id": 19,
            "baseComponentId": 18, "componentName": "Sheep", "fields": [{"fieldName": "wool", "overrides": {}}]}],
            "distance": 10.5, "excludedComponentNames": ["Tag"]}]}],
        "InputDefinitions": [{"id": 0, "name": "Whistle", "members": [], "totalSize": 1}]}},
        {"raw": "b", "identifier": "second", "SchemaDefinition": null}])";
    WriteContent("settings/runtime", R"({"class": "Tessary.RuntimeSettings", "schemas": )" + schemas + "}");
    WriteContent("settings/misspelt", R"({"class": "Tessary.RuntimeSettings", "schemas": [{"SchemaDefiniton": {}}]})");
    Restart();
    const auto settings = engine->assets.LoadOrThrow<RuntimeSettingsAsset>("settings/runtime");
    // Parsing the source and writing it again removes its spacing, so what still differs is a
    // member that was lost, added or altered, such as a null that was dropped.
    EXPECT_EQ(TessaryJson::SerializeObject(settings->schemas),
              TessaryJson::SerializeObject(TessaryJson::DeserializeObject(schemas)));
    EXPECT_THROW(engine->assets.LoadOrThrow<Asset>("settings/misspelt"), ContentException);
}

TEST_F(AssetFiles, TheSchemaIdIsThatOfTheDefinitionUnlessNamed) {
    WriteContent("project", R"({"preloaded": ["settings/runtime"]})");
    for (const auto& [named, expected] : {std::pair("", "lambs"), {R"(, "schemaID": "wolves")", "wolves"}}) {
        // Without an entry in the file, the id given to Start counts; a named one wins over it.
        // The inserted text begins with its own comma because it follows another member.
        WriteContent("settings/runtime", R"({"class": "Tessary.RuntimeSettings")" + std::string(named) + "}");
        Restart();
        Toolkit::Start(*engine, {.schemaId = "lambs"});
        EXPECT_EQ(tessary::RuntimeSettings::Instance().schemaID, expected);
    }
}

TEST_F(AssetFiles, TheGamesSettingsAreValid) {
    // A separate engine reads the content of the platform, not the files that the other tests
    // write.
    Engine game({.content = Platform::Current().contentPath});
    game.assets.Preload();
    EXPECT_TRUE(tessary::RuntimeSettings::InstanceUnsafe());
    EXPECT_THAT(console, IsEmpty());
}

}  // namespace
}  // namespace tessary::engine
