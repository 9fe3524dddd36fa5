#include "wire/transports/web_interop.h"

#include <algorithm>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>

#include "foundation/json.h"
#include "foundation/log/log.h"

namespace tessary {
namespace {

std::map<int32_t, std::shared_ptr<const WebCallbacks>>& CallbacksById() {
    static auto& callbacks = *new std::map<int32_t, std::shared_ptr<const WebCallbacks>>;  // outlives every transport
    return callbacks;
}

template <class Call>
void Dispatch(int32_t id, Error failure, Call call) {
    const auto found = CallbacksById().find(id);
    if (found == CallbacksById().end()) return;
    const auto callbacks = found->second;  // a callback may release its connection
    try {
        call(*callbacks);
    } catch (...) {
        Log::GetLogger<WebInterop>().Error(failure, {{"exception", CurrentException()}});
    }
}

/// Finds an enumerator by its JSON name. The names are in the order of the enumeration.
template <class Enum>
Enum ReadEnum(const Json& json, std::initializer_list<std::string_view> names) {
    std::string name;
    ReadJson(json, name);
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) throw JsonException(Format("Not a member of {0}", TypeName<Enum>()));
    return static_cast<Enum>(found - names.begin());
}

/// Logs a part that cannot be read and continues, so that the connection's failure is still reported.
template <class Read>
void ReadOrWarn(std::string_view path, Read read) {
    try {
        read();
    } catch (const JsonException& error) {
        Log::GetLogger<WebInterop>().Warning(Warning::JSONSerialization,
                                             {{"name", "JsError"}, {"Path", path}, {"Exception", error.Message()}});
    }
}

void ReadErrorResponse(const Json& json, JsError::Response& response) {
    ForEachMember(json, [&](const std::string& name, const Json& member) {
        if (name != "errorCode") return;
        ReadOrWarn("errorResponse.errorCode", [&] {
            response.ErrorCode = ReadEnum<JsError::Code>(
                member, {"Unknown", "err_invalid_challenge", "err_room_not_found", "err_room_full"});
        });
    });
}

JsError ParseJsError(std::string_view text) {
    JsError error;
    const auto readMember = [&](const std::string& name, const Json& member) {
        ReadOrWarn(name, [&] {
            if (name == "statusCode") ReadJson(member, error.StatusCode);
            if (name == "errorMessage") ReadJson(member, error.ErrorMessage);
            if (name == "errorResponse") ReadErrorResponse(member, error.ErrorResponse);
            if (name == "errorType")
                error.ErrorType = ReadEnum<JsError::Type>(member, {"Unknown", "offerError", "channelError"});
        });
    };
    ReadOrWarn("", [&] { ForEachMember(TessaryJson::DeserializeObject(text), readMember); });
    return error;
}

}  // namespace

WebBridge::WebBridge() {
    const auto fail = [](auto&&...) -> int32_t { throw InvalidOperationException("Non WebGL platform"); };
    WebInitialize = fail;
    WebConnect = fail;
    WebDisconnect = fail;
    WebSend = fail;
}

int32_t WebInterop::InitializeConnection(const WebBridge& bridge, WebCallbacks callbacks) {
    const int32_t id = bridge.WebInitialize(OnConnect, OnPacket, OnError);
    CallbacksById()[id] = std::make_shared<const WebCallbacks>(std::move(callbacks));
    return id;
}

void WebInterop::ReleaseConnection(int32_t id) { CallbacksById().erase(id); }

void WebInterop::OnConnect(int32_t id) {
    Dispatch(id, Error::WebInteropOnOpen, [](const WebCallbacks& callbacks) { callbacks.OnOpen(); });
}

void WebInterop::OnPacket(int32_t id, int32_t length, const uint8_t* octets) {
    Dispatch(id, Error::WebInteropOnPacket, [&](const WebCallbacks& callbacks) {
        if (length < 0) throw ArgumentOutOfRangeException("length", "The length of a packet is negative.");
        callbacks.OnPacket({octets, static_cast<size_t>(length)});
    });
}

void WebInterop::OnError(int32_t id, const char* errorJson) {
    Dispatch(id, Error::WebInteropOnError,
             [&](const WebCallbacks& callbacks) { callbacks.OnError(ParseJsError(ToText(errorJson))); });
}

}  // namespace tessary
