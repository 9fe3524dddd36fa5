#include "engine/stored_event.h"

#include <algorithm>
#include <utility>

#include "engine/scene_object.h"

namespace tessary::engine {
namespace {

std::shared_ptr<void> CreateArgument(const ValueType& type) { return {type.create(), type.release}; }

StoredCall LoadCall(const Json& json, const ContentReader& reader, std::span<const ValueType* const> eventTypes) {
    StoredCall call;
    std::string method;
    const Json* argument = nullptr;
    bool isTargetGone = false;
    ForEachMember(json, [&](const std::string& name, const Json& value) {
        if (name == "target") {
            detail::Load(call.target, value, reader);
            isTargetGone = !call.target && GetToken(value) != JsonToken::Null;
        } else if (name == "method") {
            ReadJson(value, method);
        } else if (name == "argument") {
            argument = &value;
        } else {
            throw ContentException("a listener has no \"" + name + "\"");
        }
    });
    if (isTargetGone) return call;
    const auto fits = [&](const Method& candidate) {
        const std::vector<Method::Parameter>& parameters = candidate.parameters;
        if (argument) return parameters.size() == 1 && parameters[0].type->create;
        return parameters.size() <= eventTypes.size() &&
               std::ranges::equal(parameters, eventTypes.first(parameters.size()), {}, &Method::Parameter::type);
    };
    const ClassInfo& target = call.target->GetClass();
    call.method = target.FindMethod(method, fits);
    if (!call.method) {
        throw ContentException(
            Format("{0} has no fitting method \"{1}\"{2}", target.fullName, method,
                   &target == &SceneObject::Class() ? "; that of a component needs the target \"path:class\"" : ""));
    }
    if (argument) {
        call.argument = CreateArgument(*call.method->parameters[0].type);
        call.method->parameters[0].type->load(call.argument.get(), *argument, reader);
    }
    return call;
}

}  // namespace

StoredCalls LoadCalls(const Json& json, const ContentReader& reader, std::span<const ValueType* const> eventTypes) {
    StoredCalls calls;
    ForEachElement(json, [&](const Json& element) { calls.push_back(LoadCall(element, reader, eventTypes)); });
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

void RunCalls(const StoredCalls& calls, std::span<const Argument> eventArguments) {
    for (const StoredCall& call : calls) {
        if (!call.target) continue;
        const std::vector<Method::Parameter>& parameters = call.method->parameters;
        if (call.argument) {
            call.method->Call(*call.target, {Argument(*parameters[0].type, call.argument.get())});
        } else {
            call.method->Call(*call.target, eventArguments.first(parameters.size()));
        }
    }
}

}  // namespace tessary::engine
