#include "cloud/core/frames.h"

namespace tessary {

void RequestMeta::DescribeJson(JsonRecord& json) {
    json("id", id)("method", method)("headers", headers, {.omitEmpty = true})("path", path);
    json("resume_id", resumeId, {.omitEmpty = true});
}

void ResponseMeta::DescribeJson(JsonRecord& json) {
    json("id", id)("requestId", requestId, {.formerName = "logId"})("code", code)("ts", timestamp);
    json("resume_id", resumeId);
}

template <class Meta>
CloudFrame<Meta> CloudFrame<Meta>::Parse(std::string_view text) {
    const size_t lineEnd = text.find('\n');
    return {TessaryJson::DeserializeObject<Meta>(text.substr(0, lineEnd)),
            lineEnd == text.npos ? std::string() : std::string(text.substr(lineEnd + 1))};
}

template <class Meta>
std::string CloudFrame<Meta>::ToString() const {
    std::string text = TessaryJson::SerializeObject(meta);
    text.append("\n").append(body);
    return text;
}

template struct CloudFrame<RequestMeta>;
template struct CloudFrame<ResponseMeta>;

}  // namespace tessary
