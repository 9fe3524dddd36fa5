#include "cloud/core/analytics_client.h"

#include "cloud/core/identity.h"
#include "cloud/core/updater.h"
#include "foundation/json.h"
#include "foundation/random.h"
#include "foundation/settings/prefs.h"

namespace tessary {

void AnalyticsRequest::DescribeJson(JsonRecord& json) {
    json("timestamp_ms", TimestampMs)("analytics_id", AnalyticsId)("event_name", EventName)("sdk_ver", SDKVersion);
    json("rs_ver", EngineVersion)("sim_slug", SimSlug)("schema_id", SchemaId);
}

std::string AnalyticsRequest::ToString() const {
    return Format("TimestampMs: {0}, AnalyticsId: {1}, EventName: {2}", TimestampMs, AnalyticsId, EventName);
}

AnalyticsClient::AnalyticsClient(const CloudCredentialsPair& credentials) : requests_(credentials.requestFactory) {
    const std::string& projectId = requests_->Settings().projectID;
    if (projectId.empty()) return;
    const std::string key = Format(PrefsKeys::AnalyticsId, projectId, credentials.authClient->UniqueID().Serialize());
    AnalyticsId = Prefs::GetString(key, "");
    if (AnalyticsId.empty()) Prefs::SetString(key, AnalyticsId = NewHyphenatedGuid());
    onConnect_ = requests_->OnWebSocketConnect().Subscribe([this] { (void)SendConnectionEvent(); });
}

Task<> AnalyticsClient::SendConnectionEvent() {
    co_await OwnedBy(tasks_);
    // For an idle player this is the only request that presents the resume id, so the throttle must not swallow it.
    co_await requests_->Throttle().WaitForCooldown("/analytics", "POST");
    const RuntimeSettings& settings = requests_->Settings();
    const VersionInfo versions = settings.versionInfo.value_or(VersionInfo());
    const AnalyticsRequest event{.TimestampMs = Updater::UtcNow().time_since_epoch() / std::chrono::milliseconds(1),
                                 .AnalyticsId = AnalyticsId,
                                 .EventName = "connection",
                                 .SDKVersion = versions.sdk,
                                 .EngineVersion = versions.engine,
                                 .SimSlug = settings.simulatorSlug,
                                 .SchemaId = settings.schemaID};
    const TextCallback onAnswer = [](const TextResponse& response) {
        const auto* failure = response.FailureAs<RequestException>();
        if (failure && failure->ErrorCode != ErrorCode::TooManyRequests)
            Log::GetLogger<AnalyticsClient>().Warning(Warning::RuntimeAnalyticsFailedToWrite, {{"exception", failure}});
    };
    requests_->SendRequest({.method = "POST",
                            .path = "/analytics",
                            .body = TessaryJson::SerializeObject(event),
                            .requestName = "AnalyticsClient.Analytics"},
                           onAnswer);
}

}  // namespace tessary
