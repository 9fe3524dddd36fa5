#pragma once

#include <cstdint>
#include <string>

#include "cloud/core/credentials_pair.h"

namespace tessary {

struct AnalyticsRequest {
    int64_t TimestampMs = 0;
    std::string AnalyticsId, EventName, SDKVersion, EngineVersion, SimSlug, SchemaId;
    void DescribeJson(JsonRecord& json);
    std::string ToString() const;
};

/// Reports every connect to the cloud, under an id that is stored with the identity. The cloud service owns it.
class AnalyticsClient {
public:
    /// Without a project id, the client reports nothing.
    explicit AnalyticsClient(const CloudCredentialsPair& credentials);
    AnalyticsClient(const AnalyticsClient&) = delete;

    std::string AnalyticsId;

private:
    Task<> SendConnectionEvent();

    const std::shared_ptr<RequestFactory> requests_;
    Subscription onConnect_;
    TaskOwner tasks_;
};

}  // namespace tessary
