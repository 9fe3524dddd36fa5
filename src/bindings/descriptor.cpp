/*
 * Builds the descriptors that bindings share and looks up the callbacks that they name. The three
 * factory methods each hand a key and a filling lambda to DescribeOnce, which runs the lambda for
 * a new key and otherwise returns the stored entry. Later lookups therefore cost one lock and one
 * map search, and two bindings of the same member get the same address. Comparison relies on this,
 * and falls back to names and parameter types for commands alone.
 */
#include "bindings/descriptor.h"

#include <map>
#include <mutex>

#include "engine/transform.h"
#include "engine_extras/looks/animator.h"
#include "foundation/log/log.h"

namespace tessary {
namespace {

using engine::ClassInfo;
using engine::Member;
using engine::Method;

/// Returns the descriptor with this key. describe(descriptor) initialises a new one. Each caller has its own map.
template <class Key, class Describe>
const Descriptor& DescribeOnce(Key key, Describe describe) {
    // The lock is held while describe runs, so another thread cannot receive an entry that is
    // still being filled.
    static std::recursive_mutex lock;  // recursive, because a log target may call this function again
    // A std::map never moves its entries, so the returned references stay valid when more are
    // added.
    static std::map<Key, Descriptor> all;
    const std::lock_guard guard(lock);
    const auto [entry, isNew] = all.try_emplace(std::move(key));
    if (isNew) describe(entry->second);
    return entry->second;
}

// Returns null if the member has no OnValueSyncedAttribute or if its callback is refused. The
// checks run from the member's type to the method's existence to its signature, so only the first
// problem is logged.
const Method* FindValueSyncCallback(const ClassInfo& owner, const Member& member) {
    const auto* mark = member.marks.Find<OnValueSyncedAttribute>();
    if (!mark) return nullptr;
    const Logger logger = Log::GetLogger<Descriptor>();
    const auto refuse = [&](Error event, std::string_view why) {
        // This flag silences all three refusals, but the callback is still not bound.
        if (mark->SuppressNotBoundError) return nullptr;
        logger.Error(event, Format("Callback method '{0}' {1}. To suppress this error please use the "
                                   "'OnValueSyncedAttribute.SuppressNotBoundError",
                                   mark->Callback, why));
        return nullptr;
    };
    const std::string_view type = TypeUtils::GetNiceTypeString(member.type);
    if (!TypeUtils::IsBindingSupportingCallbacks(member.type))
        return refuse(Error::ToolkitBindingDescriptorInvalidType, Format("targets invalid binding type {0}", type));
    const Method* callback = owner.FindMethod(mark->Callback, [](const Method& method) { return !method.isStatic; });
    if (!callback) return refuse(Error::ToolkitBindingDescriptorMissingCallback, "not found");
    if (!TypeUtils::CallbackHasValidSignature(*callback, member.type)) {
        return refuse(Error::ToolkitBindingDescriptorInvalidCallback,
                      Format("has invalid signature. Please make sure that the callback method has exactly 2 arguments "
                             "of type {0}",
                             type));
    }
    // A doubtful parameter order is only reported. Unlike the refusals above, it leaves the
    // callback bound.
    const std::string problem = TypeUtils::CheckCallbackParameterOrder(*callback);
    if (!problem.empty() && !mark->SuppressParamOrderError)
        logger.Error(Error::ToolkitBindingDescriptorParamOrder, {{"error", problem}});
    return callback;
}

}  // namespace

const Descriptor& Descriptor::Of(const ClassInfo& owner, const Member& member) {
    // The key includes the owner, so a member inherited by two component classes gets two
    // descriptors, and each looks for the callback in its own class.
    return DescribeOnce(std::pair(&owner, &member), [&](Descriptor& made) {
        made.Name = member.name;
        made.OwnerType = &owner;
        // A member without an address is treated as a property.
        made.MemberType = member.address ? Kind::Field : Kind::Property;
        made.member = &member;
        made.valueType = member.type;
        made.typeData = TypeUtils::Find(member.type);
        made.referenceKind = TypeUtils::GetReferenceKind(member.type);
        if (const auto* placement = member.marks.Find<PlacementPart>()) made.placement = *placement;
        if (const auto* mark = member.marks.Find<SyncAttribute>()) {
            made.Required = true;
            made.DefaultSyncMode = mark->DefaultSyncMode;
        }
        made.valueSyncCallback = FindValueSyncCallback(owner, member);
    });
}

const Descriptor& Descriptor::Of(const ClassInfo& owner, const Method& method) {
    return DescribeOnce(std::pair(&owner, &method), [&](Descriptor& made) {
        // A method without the attribute can be described too. It is then not required and is
        // routed to All, not to the AuthorityOnly that the field starts with.
        const auto* mark = method.marks.Find<CommandAttribute>();
        made.Name = method.name;
        made.OwnerType = &owner;
        made.MemberType = Kind::Method;
        made.Required = mark != nullptr;
        made.method = &method;
        made.parameterTypes = TypeUtils::ObjectTypesAsString(method, false);
        made.DefaultRouting = mark ? mark->defaultRouting : MessageTarget::All;
        made.MethodCompatibility = TypeUtils::GetMethodCompatibility(method, owner.ShortName());
    });
}

const Descriptor& Descriptor::OfAnimatorParameter(std::string_view name, const engine::ValueType& type) {
    // The key copies the name, because the caller's view may not outlive the call. MemberType
    // stays Custom and member stays null.
    return DescribeOnce(std::pair(std::string(name), &type), [&](Descriptor& made) {
        made.Name = name;
        made.OwnerType = &engine::Animator::Class();
        made.valueType = &type;
        made.typeData = TypeUtils::Find(&type);
        made.ParameterHash = engine::HashName(name);
    });
}

bool Descriptor::operator==(const Descriptor& other) const {
    // Values are equal only if they are the same descriptor. For commands, the parameter types
    // keep overloads of one name apart.
    return this == &other || (IsMethod() && other.IsMethod() && OwnerType == other.OwnerType && Name == other.Name &&
                              parameterTypes == other.parameterTypes);
}

std::string Descriptor::Signature() const {
    if (!IsMethod()) return Format("{0} ({1})", Name, TypeUtils::GetNiceTypeString(valueType));
    std::vector<std::string_view> types;
    // The types are listed anew from the method because parameterTypes holds their full names
    // without separators.
    for (const auto& parameter : method->parameters) types.push_back(TypeUtils::GetNiceTypeString(parameter.type));
    return Format("{0}({1})", Name, Join(types, ", "));
}

bool Descriptor::ShouldDefaultToNoneInterpolation() const {
    return placement == PlacementPart::None && OwnerType != &engine::Transform::Class();
}

}  // namespace tessary
