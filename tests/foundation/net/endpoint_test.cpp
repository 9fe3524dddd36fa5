/*
 * Checks how endpoint data is validated, written as text, read back, and turned into a URI. Most
 * cases are tables: the validation and URI rows start from a fresh Complete() value and alter one
 * part, so a result can be traced to that change. The remaining cases give plain strings to the
 * static parsers, which report failure by an empty result or false.
 */
#include "foundation/net/endpoint.h"

#include <gtest/gtest.h>

#include "foundation/text.h"

namespace tessary {
namespace {

// Valid with either setting of skipIpCheck. It has no authToken, which is accepted only because
// the region is "local".
EndpointData Complete() {
    EndpointData data;
    data.host = "127.0.0.1";
    data.port = 32001;
    data.region = "local";
    data.schemaId = "abc";
    return data;
}

TEST(EndpointDataTest, ValidateNamesTheFirstFault) {
    struct Case {
        // A plain function pointer is enough because the lambdas in the table capture nothing.
        void (*change)(EndpointData&);
        bool skipIpCheck;
        std::string_view message;  // its first line; empty: valid
    };
    const Case cases[] = {
        {[](EndpointData&) {}, true, ""},
        {[](EndpointData&) {}, false, ""},
        {[](EndpointData& d) {
             // Host and port are both wrong, but only the host is reported: checking stops at the
             // first fault.
             d.host = "";
             d.port = 0;
         },
         true, "EndpointData is missing its 'host'."},
        {[](EndpointData& d) { d.port = 0; }, true, "EndpointData has 'port' set to 0."},
        {[](EndpointData& d) { d.port = -1; }, true, ""},
        {[](EndpointData& d) { d.schemaId = ""; }, true, "EndpointData is missing its 'schemaId'."},
        {[](EndpointData& d) { d.region = "Local"; }, true, "EndpointData is missing its 'authToken'."},
        {[](EndpointData& d) {
             // Any other region needs a token. The row above shows that the comparison is
             // case-sensitive, since "Local" is refused without one. A port of -1 passes; just 0
             // is rejected.
             d.region = "eu";
             d.authToken = "token";
         },
         true, ""},
        {[](EndpointData& d) { d.host = "localhost"; }, true, ""},
        {[](EndpointData& d) { d.host = "localhost"; }, false,
         "The host is not a valid IP address or the IP address is not a local IP address."},
    };
    for (const Case& c : cases) {
        EndpointData data = Complete();
        c.change(data);
        const auto [isValid, message] = data.Validate(c.skipIpCheck);
        // Only the first line is compared, because the endpoint's own text follows on a second
        // line, as checked after the loop.
        EXPECT_EQ(message.substr(0, message.find('\n')), c.message);
        EXPECT_EQ(isValid, c.message.empty());
    }
    EndpointData data = Complete();
    data.port = 0;
    EXPECT_EQ(data.Validate(true).second, "EndpointData has 'port' set to 0.\n[" + data.ToString() + "]");
}

TEST(EndpointDataTest, TheTextFormCanBeParsedAndHasNoSecret) {
    EndpointData data = Complete();
    // None of these three may appear in the text, so they are also lost when it is parsed back.
    data.authToken = data.runtimeKey = data.roomSecret = "secret";
    data.roomId = 65535;
    // The largest 64-bit value, like 65535 for the room, shows that parsing loses no digits.
    data.uniqueRoomId = 18446744073709551615u;
    data.worldId = 7;
    const std::string text = ToText(data);
    EXPECT_EQ(text,
              "host: 127.0.0.1, port: 32001, region: local, roomId: 65535, worldId: 7, "
              "uniqueRoomId: 18446744073709551615, schemaId: abc");
    const auto read = EndpointData::TryParse(text);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->ToString(), text);

    for (const char* bad : {"", "host: a, port: 1",
                            "host: a, port: x, region: b, roomId: 0, worldId: 0, uniqueRoomId: "
                            "0, schemaId: c"})
        EXPECT_FALSE(EndpointData::TryParse(bad)) << bad;
}

TEST(EndpointDataTest, GetHostAndPortIsANormalisedUri) {
    // The port of the data replaces one written in the host, so play.example:80 ends in 32001. A
    // missing scheme becomes http, scheme and host turn to lower case, a path is kept, and a bare
    // IPv6 address gains brackets.
    const std::pair<std::string, std::string> cases[] = {
        {"127.0.0.1", "http://127.0.0.1:32001/"},
        {"Play.Example", "http://play.example:32001/"},
        {"HTTPS://play.example/v1/play", "https://play.example:32001/v1/play"},
        {"play.example:80", "http://play.example:32001/"},
        {"::1", "http://[::1]:32001/"},
        {"[::1]:5", "http://[::1]:32001/"}};
    for (const auto& [host, expected] : cases) {
        EndpointData data = Complete();
        data.host = host;
        EXPECT_EQ(data.GetHostAndPort(), expected);
    }
}

TEST(EndpointDataTest, TryGetHostAndPort) {
    const auto show = [](std::string_view text) -> std::string {
        const auto found = EndpointData::TryGetHostAndPort(text);
        return found ? Format("{0} {1} {2}", found->host, found->port, found->roomId) : "none";
    };
    EXPECT_EQ(show("10.0.0.1:7000:3"), "10.0.0.1 7000 3");
    EXPECT_EQ(show("10.0.0.1:7000"), "10.0.0.1 7000 0");
    // The third part is the room id, but with a fourth part it is ignored and 0 is reported.
    EXPECT_EQ(show("10.0.0.1:7000:3:4"), "10.0.0.1 7000 0");
    // A port above 65535 or a room id that is not a number rejects the whole text.
    for (const char* bad : {"", "10.0.0.1", "10.0.0.1:", "10.0.0.1:70000", "10.0.0.1:1:x"})
        EXPECT_EQ(show(bad), "none");
}

TEST(EndpointDataTest, IsValidDomain) {
    for (const char* good : {"play.example", "127.0.0.1", "::1", "https://play.example:443/v1", "http://[::1]/"})
        EXPECT_TRUE(EndpointData::IsValidDomain(good)) << good;
    for (const char* bad : {"", "a b", "play..example", "play.example/v1", "://play.example", "1s://a", "http://"})
        EXPECT_FALSE(EndpointData::IsValidDomain(bad)) << bad;
}

}  // namespace
}  // namespace tessary
