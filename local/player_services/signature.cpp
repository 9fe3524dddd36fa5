/*
 * Rebuilds the AWS Signature Version 4 of a request from its content and the deployment's secret,
 * and accepts the request only if the Authorization header matches the result.
 */
#include "local/player_services/signature.h"

#include "foundation/hash.h"
#include "foundation/text.h"
#include "local/player_services/deployment.h"

namespace tessary::local {

bool IsSigned(const HttpRequest& request, const Deployment& deployment) {
    std::string authorization(request.headers.Get("Authorization"));
    std::erase(authorization, ' ');  // clients differ in them
    const std::vector<std::string_view> parts = Split(authorization, ',');
    if (parts.size() != 3) return false;
    const std::string_view signedHeaders = parts[1].substr(parts[1].find('=') + 1);
    std::string headers;
    for (const std::string_view name : Split(signedHeaders, ';'))
        headers += Format("{0}:{1}\n", name, request.headers.Get(name));
    // The empty line after the target is the place of the query string. The headers bring their
    // own line break, so another empty line follows them.
    const std::string content = Format("{0}\n{1}\n\n{2}\n{3}\n{4}", request.method, request.target, headers,
                                       signedHeaders, ToHex(Sha256(request.body)));

    const std::string_view time = request.headers.Get("X-Amz-Date"), day = time.substr(0, 8);
    const std::string scope = Format("{0}/us-east-1/dynamodb/aws4_request", day);
    std::string key = "AWS4" + deployment.CRED_SECRET;
    // Each part of the scope is hashed with the previous result as the key, so their order
    // matters.
    for (const std::string_view part : Split(scope, '/')) key = HmacSha256(key, part);
    const std::string signature =
        HmacSha256(key, Format("AWS4-HMAC-SHA256\n{0}\n{1}\n{2}", time, scope, ToHex(Sha256(content))));
    // Comparing the whole header also checks the algorithm, key id and scope. The expected text
    // has no spaces because they were erased above.
    return EqualsInConstantTime(authorization,
                                Format("AWS4-HMAC-SHA256Credential={0}/{1},SignedHeaders={2},Signature={3}",
                                       deployment.accessKeyId, scope, signedHeaders, ToHex(signature)));
}

}  // namespace tessary::local
