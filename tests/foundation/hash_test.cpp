/*
 * Checks the digests and Base64 conversions against known values, and then the local tokens built
 * from them. A token is made of Base64url header, claims and signature, joined by dots, where the
 * signature is an HMAC-SHA256 over the first two parts. One test shows that a token is accepted
 * with the secret it was signed with, the other that changes to its form, signature, header or
 * claims make Verify refuse it.
 */
#include "foundation/hash.h"

#include <gtest/gtest.h>

#include "foundation/errors.h"
#include "foundation/net/local_token.h"
#include "foundation/settings/development_settings.h"

namespace tessary {
namespace {

TEST(Hash, KnownDigests) {
    EXPECT_EQ(SHA1Hash("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(SHA1Hash(""), "");
    EXPECT_EQ(ToBase64(HmacSha256("Jefe", "what do ya want for nothing?")),
              "W9zBRr9gdU5qBCQmCJV1x1oAPwidJzmDnexYuWTsOEM=");
}

TEST(Hash, Base64) {
    // The URL form replaces + and / by - and _ and leaves out the padding: "f" becomes "Zg==" in
    // one and "Zg" in the other.
    const struct {
        std::string octets;
        std::string text;
        std::string urlText;
    } cases[] = {{"", "", ""},
                 {"f", "Zg==", "Zg"},
                 {"fo", "Zm8=", "Zm8"},
                 {"foo", "Zm9v", "Zm9v"},
                 {"\xFB\xFF\xFE?", "+//+Pw==", "-__-Pw"},
                 {std::string(3, '\0'), "AAAA", "AAAA"}};
    for (const auto& [octets, text, urlText] : cases) {
        EXPECT_EQ(ToBase64(octets), text);
        EXPECT_EQ(FromBase64(text), octets);
        EXPECT_EQ(ToBase64Url(octets), urlText);
        EXPECT_EQ(FromBase64Url(urlText), octets);
    }
    // Spaces and line breaks between the characters are skipped.
    EXPECT_EQ(FromBase64(" Zm\r\n9v"), "foo");
    // Missing or misplaced padding, data after padding, foreign characters and the URL alphabet
    // are refused. "Zg" fails here although FromBase64Url takes it.
    for (const char* text :
         {"Z", "Zg", "Zg=", "Z===", "====", "Zg==Zg==", "=Zg=", "Zm9v!", "Zm!v", "Zm9v----", "\xFF\xFF\xFF\xFF"})
        EXPECT_THROW(FromBase64(text), FormatException) << text;
}

// Made by another implementation.
constexpr std::string_view knownToken =
    "eyJhbGciOiJIUzI1NiIsInR5cCI6IkpXVCJ9.eyJzdWIiOiI3YjBmIiwicGlkIjoibG9jYWwiLCJ0eXBlIjoic2ltdWxhdG9yIn0."
    "Y_2GTONmQsQ_d0_wSmXCdZFPNF1KKTwzSatFijifavc";

TEST(LocalToken, IsAcceptedWithItsSecret) {
    // The comparison is of whole texts, so even a different order of claims or spacing in the JSON
    // would break it.
    EXPECT_EQ(AuthToken::Custom("7b0f", ConnectionType::Simulator, "shared words"), knownToken);
    const auto token = AuthToken::Verify(knownToken, "shared words");
    ASSERT_TRUE(token);
    EXPECT_EQ(token->playUserId, "7b0f");
    EXPECT_EQ(token->connectionType, ConnectionType::Simulator);

    const std::string fresh = AuthToken::ForLocalDevelopment(ConnectionType::Client, "secret");
    // Without a given user id, two calls with the same arguments yield different tokens.
    EXPECT_NE(fresh, AuthToken::ForLocalDevelopment(ConnectionType::Client, "secret"));
    EXPECT_EQ(AuthToken::Verify(fresh, "secret")->playUserId.size(), 32u);
    const std::string own = AuthToken::ForLocalDevelopment("7b0f", ConnectionType::Client);
    // The overload without a secret signs with the one from the development settings.
    EXPECT_EQ(AuthToken::Verify(own, DevelopmentSettings::Load().LocalDevelopmentSecret)->playUserId, "7b0f");
}

TEST(LocalToken, IsRefusedOtherwise) {
    // Signs any header and claims correctly, so that a refusal below is due to their content and
    // not to a bad signature.
    const auto sign = [](std::string_view header, std::string_view claims) {
        const std::string signedPart = ToBase64Url(header) + '.' + ToBase64Url(claims);
        return signedPart + '.' + ToBase64Url(HmacSha256("secret", signedPart));
    };
    constexpr std::string_view header = R"({"alg":"HS256"})";
    constexpr std::string_view claims = R"({"sub":"1","pid":"local","type":"client"})";
    // Proves that the helper makes acceptable tokens; otherwise the refusals would show nothing.
    ASSERT_TRUE(AuthToken::Verify(sign(header, claims), "secret"));

    const std::string good = sign(header, claims);
    // Keeps the last dot, which leaves a token with an empty signature.
    const std::string_view unsignedPart = std::string_view(good).substr(0, good.rfind('.') + 1);
    std::string changed = good;
    // The 15 bytes of the header take 20 characters, so index 20 is the first dot, and flipping
    // its lowest bit turns it into a slash.
    changed[20] ^= 1;
    const std::string refused[] = {
        "",
        ".",
        "..",
        changed,
        std::string(unsignedPart),
        good.substr(0, good.size() - 1),
        good + "A",
        sign(R"({"alg":"none"})", claims),
        sign("{}", claims),
        sign(header, R"({"sub":"1","pid":"cloud","type":"client"})"),
        sign(header, R"({"sub":"1","pid":"local","type":"owner"})"),
        sign(header, "no claims"),
    };
    for (const std::string& token : refused) EXPECT_FALSE(AuthToken::Verify(token, "secret")) << token;
    EXPECT_FALSE(AuthToken::Verify(good, "other"));
    EXPECT_FALSE(AuthToken::Verify(AuthToken::Custom("1", ConnectionType::Client, ""), ""));
}

}  // namespace
}  // namespace tessary
