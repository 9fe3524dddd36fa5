#include "engine/stored_event.h"

#include <nlohmann/json.hpp>

#include "engine/component.h"
#include "engine/scene_object.h"

namespace engine {
namespace {

std::shared_ptr<void> CreateArgument(const ValueType& type) {
    return {type.create(), type.release};
}

/// One listener as it stands in the file.
struct CallText {
    tessary::Json target;
    std::string component;  ///< the object itself when empty
    std::string method;
    std::optional<tessary::Json> argument;

    void DescribeJson(tessary::JsonRecord& json) {
        json("target", target)("component", component)("method", method)("argument", argument);
    }
};

/// The first method of that name that can be called with the argument, or with the event's.
const Method* FindCallable(const ClassInfo* info, const CallText& call, const ValueType* eventArgument) {
    for (; info; info = info->base) {
        for (const Method& method : info->methods) {
            if (method.name != call.method || method.parameters.size() > 1) continue;
            const bool takesOne = !method.parameters.empty();
            if (call.argument ? takesOne : !takesOne || method.parameters[0].type == eventArgument) return &method;
        }
    }
    return nullptr;
}

}  // namespace

StoredCalls LoadCalls(const tessary::Json& json, const ContentReader& reader, const ValueType* eventArgument) {
    StoredCalls calls;
    tessary::ForEachElement(json, [&](const tessary::Json& element) {
        CallText text;
        tessary::ReadJson(element, text);
        const std::string& wanted = text.component.empty() ? SceneObject::Class().fullName : text.component;
        StoredCall call;
        call.target = reader.Find(
            text.target, {wanted, false, [&](const Object& object) { return object.GetClass().fullName == wanted; }});
        call.method = FindCallable(&call.target->GetClass(), text, eventArgument);
        if (!call.method)
            throw ContentException(tessary::Format("{0} has no fitting method \"{1}\"", wanted, text.method));
        if (text.argument) {
            call.argument = CreateArgument(*call.method->parameters[0].type);
            call.method->parameters[0].type->load(call.argument.get(), *text.argument, reader);
        }
        calls.push_back(std::move(call));
    });
    return calls;
}

StoredCalls CopyCalls(const StoredCalls& calls, const ObjectMap& copies) {
    StoredCalls result = calls;
    for (StoredCall& call : result) {
        if (Object* const copy = copies.Find(call.target.OrNull())) call.target = copy;
        if (!call.argument) continue;
        const ValueType& type = *call.method->parameters[0].type;
        const std::shared_ptr<void> original = std::exchange(call.argument, CreateArgument(type));
        type.copy(call.argument.get(), original.get(), copies);
    }
    return result;
}

void RunCalls(const StoredCalls& calls, const void* eventArgument) {
    for (const StoredCall& call : calls) {
        if (!call.target) continue;
        if (call.method->parameters.empty()) {
            call.method->Call(*call.target);
        } else {
            const void* const value = call.argument ? call.argument.get() : eventArgument;
            call.method->Call(*call.target, {Argument(*call.method->parameters[0].type, value)});
        }
    }
}

}  // namespace engine
