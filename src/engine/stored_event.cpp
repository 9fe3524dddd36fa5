/*
 * Turns the listeners declared in a content file into calls of described methods, copies them
 * along with their objects, and runs them when the event fires. LoadCall finds the target, picks a
 * method that fits and stores any arguments given in the file. RunCalls passes those stored
 * arguments or, without them, the leading arguments of the event. It relies on the choice made
 * while loading and does not compare types again.
 */
#include "engine/stored_event.h"

#include <algorithm>
#include <utility>

#include "engine/scene_object.h"

namespace tessary::engine {
namespace {

/// Holds a value for each parameter of a method.
struct StoredArguments {
    explicit StoredArguments(const Method& method) {
        for (const Method::Parameter& parameter : method.parameters) {
            values.emplace_back(parameter.type->create(), parameter.type->release);
            // Refers to the value itself, not to its slot in the vector, so it stays valid when
            // values grows.
            arguments.emplace_back(*parameter.type, values.back().get());
        }
    }

    std::vector<std::shared_ptr<void>> values;
    std::vector<Argument> arguments;  ///< refer to the values
};

const StoredArguments& ArgumentsOf(const StoredCall& call) {
    return *static_cast<const StoredArguments*>(call.argument.get());
}

StoredCall LoadCall(const Json& json, const ContentReader& reader, std::span<const ValueType* const> eventTypes) {
    StoredCall call;
    std::string method;
    // The values wait here until the method is known, because its parameters decide how they are
    // read. The order of members in the file therefore does not matter.
    std::vector<const Json*> given;
    bool isTargetGone = false;
    ForEachMember(json, [&](const std::string& name, const Json& value) {
        if (name == "target") {
            detail::Load(call.target, value, reader);
            // Tells a target that the file names but that was not found from one written as null.
            isTargetGone = !call.target && GetToken(value) != JsonToken::Null;
        } else if (name == "method") {
            ReadJson(value, method);
        } else if (name == "argument") {
            given.push_back(&value);
        } else if (name == "arguments") {
            ForEachElement(value, [&](const Json& element) { given.push_back(&element); });
        } else {
            throw ContentException("a listener has no \"" + name + "\"");
        }
    });
    // The call stays without a method, and RunCalls skips it because its target is null.
    if (isTargetGone) return call;
    const auto fits = [&](const Method& candidate) {
        const std::vector<Method::Parameter>& parameters = candidate.parameters;
        const auto isStorable = [](const Method::Parameter& parameter) { return parameter.type->create != nullptr; };
        // Only the number of arguments is compared, not their types. An empty "arguments" list
        // counts as none given.
        if (!given.empty()) return parameters.size() == given.size() && std::ranges::all_of(parameters, isStorable);
        // Without given arguments, the parameters must equal the first types of the event. For an
        // event of int and bool, methods taking nothing, (int) or (int, bool) fit, but (bool) does
        // not. The size check comes first because first() must not exceed the span.
        return parameters.size() <= eventTypes.size() &&
               std::ranges::equal(parameters, eventTypes.first(parameters.size()), {}, &Method::Parameter::type);
    };
    const ClassInfo& target = call.target->GetClass();
    call.method = target.FindMethod(method, fits);
    if (!call.method) {
        throw ContentException(
            Format("{0} has no matching method \"{1}\"{2}", target.fullName, method,
                   &target == &SceneObject::Class() ? "; a component's method needs the target \"path:class\"" : ""));
    }
    if (given.empty()) return call;
    const auto stored = std::make_shared<StoredArguments>(*call.method);
    for (size_t i = 0; i < given.size(); ++i)
        call.method->parameters[i].type->load(stored->values[i].get(), *given[i], reader);
    call.argument = stored;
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
        // A target that was not copied along stays as it is, so the copy calls the same object as
        // the original.
        if (Object* const copy = copies.Find(call.target.OrNull())) call.target = copy;
        if (!call.argument) continue;
        // Copying a StoredCall shares its arguments. The new set keeps the original unchanged
        // while references in the values are mapped to the copies.
        const auto stored = std::make_shared<StoredArguments>(*call.method);
        for (size_t i = 0; i < stored->values.size(); ++i)
            call.method->parameters[i].type->copy(stored->values[i].get(), ArgumentsOf(call).values[i].get(), copies);
        call.argument = stored;
    }
    return result;
}

void RunCalls(const StoredCalls& calls, std::span<const Argument> eventArguments) {
    for (const StoredCall& call : calls) {
        if (!call.target) continue;
        const std::vector<Method::Parameter>& parameters = call.method->parameters;
        if (call.argument) {
            call.method->Call(*call.target, ArgumentsOf(call).arguments);
        } else {
            // Stays within the span if the event passes the types that were given to LoadCalls,
            // since the method was chosen to take no more than those.
            call.method->Call(*call.target, eventArguments.first(parameters.size()));
        }
    }
}

}  // namespace tessary::engine
