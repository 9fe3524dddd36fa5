/*
 * Issues and checks the tokens for local servers, in the JWT form header.claims.signature. Both
 * ForLocalDevelopment overloads end in Custom, which encodes the two JSON parts and signs them.
 * Verify goes the other way and checks the signature before it decodes any JSON. Both sides use
 * Sign, so they must be given the same secret.
 */
#include "foundation/net/local_token.h"

#include "foundation/hash.h"
#include "foundation/json.h"
#include "foundation/random.h"
#include "foundation/settings/development_settings.h"

namespace tessary {
namespace {

struct Header {
    std::string alg;
    std::string typ;
    void DescribeJson(JsonRecord& json) { json("alg", alg)("typ", typ); }
};

struct Claims {
    std::string sub;
    std::string pid;
    std::string type;
    void DescribeJson(JsonRecord& json) { json("sub", sub)("pid", pid)("type", type); }
};

std::string Sign(std::string_view signedPart, std::string_view secret) {
    return ToBase64Url(HmacSha256(secret, signedPart));
}

}  // namespace

std::string AuthToken::ForLocalDevelopment(ConnectionType connectionType, std::string_view secret) {
    return Custom(NewGuid(), connectionType, secret);
}

std::string AuthToken::ForLocalDevelopment(std::string_view playUserId, ConnectionType connectionType) {
    return Custom(playUserId, connectionType, DevelopmentSettings::Load().LocalDevelopmentSecret);
}

std::string AuthToken::Custom(std::string_view playUserId, ConnectionType connectionType, std::string_view secret) {
    const Claims claims{std::string(playUserId), "local", ToLower(EnumName(connectionType))};
    // The signature covers the encoded text with its dot, so Verify can check the received
    // characters without serializing anything again.
    const std::string signedPart = ToBase64Url(TessaryJson::SerializeObject(Header{"HS256", "JWT"})) + '.' +
                                   ToBase64Url(TessaryJson::SerializeObject(claims));
    return signedPart + '.' + Sign(signedPart, secret);
}

std::optional<AuthToken> AuthToken::Verify(std::string_view token, std::string_view secret) {
    // The last dot separates the signature: "h.p.s" gives the signed part "h.p" and the signature
    // "s".
    const size_t signature = token.rfind('.');
    // An empty secret verifies nothing, not even a token that Custom signed with it.
    if (secret.empty() || signature == std::string_view::npos) return std::nullopt;
    const std::string_view signedPart = token.substr(0, signature);
    if (!EqualsInConstantTime(Sign(signedPart, secret), token.substr(signature + 1))) return std::nullopt;
    try {
        const size_t payload = signedPart.find('.');
        // A token with a single dot, such as "p.s", has no separate header and ends here.
        if (payload == std::string_view::npos) return std::nullopt;
        const auto header = TessaryJson::DeserializeObject<Header>(FromBase64Url(signedPart.substr(0, payload)));
        const auto claims = TessaryJson::DeserializeObject<Claims>(FromBase64Url(signedPart.substr(payload + 1)));
        // Custom writes the type in lower case, such as "client" for Client, so the match must
        // ignore case.
        const auto connectionType = ParseEnum<ConnectionType>(claims.type, true);
        if (header.alg != "HS256" || claims.pid != "local" || !connectionType) return std::nullopt;
        return AuthToken{claims.sub, *connectionType};
    } catch (const Exception&) {
        return std::nullopt;  // correctly signed, but malformed
    }
}

}  // namespace tessary
