#include "engine/stored_event.h"

#include <utility>

namespace engine {
namespace {

std::shared_ptr<void> CreateArgument(const ValueType& type) {
    return {type.create(), type.release};
}

/// The first method of that name that can be called with an argument of its own, or with the event's.
const Method* FindCallable(const ClassInfo* info, std::string_view name, bool hasArgument,
                           const ValueType* eventArgument) {
    for (; info; info = info->base) {
        for (const Method& method : info->methods) {
            if (method.name != name || method.parameters.size() > 1) continue;
            const bool takesOne = !method.parameters.empty();
            if (hasArgument ? takesOne : !takesOne || method.parameters[0].type == eventArgument) return &method;
        }
    }
    return nullptr;
}

StoredCall LoadCall(const tessary::Json& json, const ContentReader& reader, const ValueType* eventArgument) {
    StoredCall call;
    std::string method;
    const tessary::Json* argument = nullptr;
    tessary::ForEachMember(json, [&](const std::string& name, const tessary::Json& value) {
        if (name == "target") {
            detail::Load(call.target, value, reader);
        } else if (name == "method") {
            tessary::ReadJson(value, method);
        } else if (name == "argument") {
            argument = &value;
        } else {
            throw ContentException("a listener has no \"" + name + "\"");
        }
    });
    const ClassInfo& target = call.target->GetClass();
    call.method = FindCallable(&target, method, argument, eventArgument);
    if (!call.method)
        throw ContentException(tessary::Format("{0} has no fitting method \"{1}\"", target.fullName, method));
    if (argument) {
        call.argument = CreateArgument(*call.method->parameters[0].type);
        call.method->parameters[0].type->load(call.argument.get(), *argument, reader);
    }
    return call;
}

}  // namespace

StoredCalls LoadCalls(const tessary::Json& json, const ContentReader& reader, const ValueType* eventArgument) {
    StoredCalls calls;
    tessary::ForEachElement(
        json, [&](const tessary::Json& element) { calls.push_back(LoadCall(element, reader, eventArgument)); });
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
