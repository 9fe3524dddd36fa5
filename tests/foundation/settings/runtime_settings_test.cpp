/*
 * Checks how runtime settings get their values from the command line, setters and version info,
 * and which object serves as the global instance. OnEnable registers an object and reads the
 * arguments; destroying the registered object clears the instance. Both the instance and the
 * arguments belong to the process, so the tests keep their settings local and the fixture puts the
 * arguments back.
 */
#include "foundation/settings/runtime_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

#include "foundation/command_line.h"
#include "foundation/errors.h"
#include "foundation/settings/documentation_links.h"

namespace tessary {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class RuntimeSettingsTest : public testing::Test {
protected:
    ~RuntimeSettingsTest() override { CommandLine::SetArguments(processArguments); }
    const std::vector<std::string> processArguments = CommandLine::Arguments();
};

TEST_F(RuntimeSettingsTest, CommandLineDecidesEndpointsAndPort) {
    struct Case {
        std::vector<std::string> arguments;
        std::string_view api, webSocket;
        // Expected when neither port option holds a number.
        int32_t port = 42006;
    };
    const std::string_view api = Constants::apiEndpoint;
    const std::string_view webSocket = "wss://play.tessary.example/v1/play/ws";
    // An option without a value changes nothing. The play endpoint gets /api/v1 and /ws/v1
    // appended, without doubling a closing slash. The API endpoint wins over it and forces https
    // except for localhost; its socket address has "ws" in place of "api", or "/ws" added if there
    // is no such part. The simulator port wins over the server port in either order, but "abc" is
    // no number, so there the 1 is taken.
    const Case cases[] = {
        {{}, api, webSocket},
        {{"--tessary-play-api-endpoint"}, api, webSocket},
        {{"--tessary-play-endpoint", "https://h/play"}, "https://h/play/api/v1", "wss://h/play/ws/v1"},
        {{"--tessary-play-endpoint", "https://h/play/"}, "https://h/play/api/v1", "wss://h/play/ws/v1"},
        {{"--tessary-play-endpoint", "https://a", "--tessary-play-api-endpoint", "http://h/play"},
         "https://h/play",
         "wss://h/play/ws"},
        {{"--tessary-play-api-endpoint", "http://localhost:64001/play/api/v1"},
         "http://localhost:64001/play/api/v1",
         "ws://localhost:64001/play/ws/v1"},
        {{"--tessary-multi-room-sim-port", "2", "--tessary-http-server-port", "1"}, api, webSocket, 2},
        {{"--tessary-http-server-port", "1", "--tessary-multi-room-sim-port", "abc"}, api, webSocket, 1},
    };
    for (const Case& c : cases) {
        CommandLine::SetArguments(c.arguments);
        RuntimeSettings settings;
        settings.OnEnable();
        EXPECT_EQ(settings.playApiEndpoint, c.api);
        EXPECT_EQ(settings.webSocketEndpoint, c.webSocket);
        EXPECT_EQ(settings.localHttpServerPort, c.port);
    }
}

TEST_F(RuntimeSettingsTest, SettersIgnoreEmptyValues) {
    RuntimeSettings settings;
    settings.schemas = {{"a"}, {"b"}};
    settings.SetSchemaID("");
    // An empty id leaves the combined text alone; a real one joins the schemas with line breaks.
    EXPECT_EQ(settings.CombinedSchemaText, "");
    settings.SetSchemaID("id");
    EXPECT_EQ(settings.CombinedSchemaText, "a\nb");
    settings.SetApiEndpoint("https://h");
    settings.SetApiEndpoint("");
    EXPECT_EQ(settings.playApiEndpoint, Constants::apiEndpoint);
    EXPECT_EQ(settings.webSocketEndpoint, "wss://h/ws");

    // Both get a value other than their default, to show that Reset restores the first and leaves
    // the second.
    settings.apiPort = settings.worldsAPIPort = 1;
    settings.Reset();
    EXPECT_EQ(settings.apiPort, Constants::apiPort);
    EXPECT_EQ(settings.worldsAPIPort, 1);
}

TEST_F(RuntimeSettingsTest, TheFirstEnabledOneIsTheInstance) {
    try {
        // This needs a process in which no settings object is enabled at the moment.
        RuntimeSettings::Instance();
        FAIL();
    } catch (const ArgumentNullException& error) {
        EXPECT_EQ(error.ParamName(), "Instance");
        EXPECT_THAT(error.Message(), StartsWith("RuntimeSettings is a PreloadedSingleton"));
        EXPECT_THAT(error.Message(), HasSubstr("/support/known-issues-and-troubleshooting"));
    }
    auto first = std::make_unique<RuntimeSettings>();
    RuntimeSettings second;
    EXPECT_TRUE(first->OnEnable());
    EXPECT_FALSE(second.OnEnable());
    // Disabling an object that is not the instance must not unregister the one that is.
    second.OnDisable();
    EXPECT_EQ(&RuntimeSettings::Instance(), first.get());
    first.reset();
    EXPECT_EQ(RuntimeSettings::InstanceUnsafe(), nullptr);
    // The second object does not move up by itself when the first is gone; it has to be enabled
    // again.
    EXPECT_TRUE(second.OnEnable());
}

TEST_F(RuntimeSettingsTest, DocumentationFollowsTheVersion) {
    RuntimeSettings settings;
    // The links take the version from the registered instance, so the object must be enabled
    // before its versionInfo has an effect.
    settings.OnEnable();
    EXPECT_EQ(DocumentationLinks::GetDocsUrl(DocumentationKeys::None), "https://docs.tessary.example");
    settings.versionInfo = VersionInfo{.docsSlug = "2.0"};
    EXPECT_EQ(DocumentationLinks::GetDocsUrl(DocumentationKeys::Parenting),
              "https://docs.tessary.example/v/2.0/manual/parenting-network-entities");
    // The preview address has the version right after the host, without the "/v/".
    settings.versionInfo->useUnpublishedDocsUrl = true;
    EXPECT_EQ(DocumentationLinks::GetDocsUrl(DocumentationKeys::Overview),
              "https://docs-preview.tessary.example/2.0/overview");
    // Walks through the whole enum, so a key added without a page fails here by name.
    for (const EnumEntry& key : EnumEntries(DocumentationKeys{}))
        EXPECT_NO_THROW(DocumentationLinks::GetDocsUrl(static_cast<DocumentationKeys>(key.value))) << key.name;
    EXPECT_THROW(DocumentationLinks::GetDocsUrl(static_cast<DocumentationKeys>(99)), ArgumentException);
}

}  // namespace
}  // namespace tessary
