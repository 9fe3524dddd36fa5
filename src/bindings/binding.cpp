#include "bindings/binding.h"

#include <algorithm>

#include "bindings/binding_owner.h"
#include "engine/describe.h"
#include "engine/transform.h"
#include "engine_extras/looks/animator.h"
#include "foundation/log/log.h"
#include "interpolation/interpolation_settings.h"

namespace tessary {
namespace {

using engine::ClassInfo;
using engine::Member;
using engine::Method;

const Descriptor* DescribeParameter(engine::Animator& animator, std::string_view name) {
    const int32_t hash = engine::HashName(name);
    const engine::ValueType* type = animator.Find<int32_t>(hash) ? &engine::valueType<int32_t>
                                    : animator.Find<float>(hash) ? &engine::valueType<float>
                                    : animator.Find<bool>(hash)  ? &engine::valueType<bool>
                                                                 : nullptr;
    return type ? &Descriptor::OfAnimatorParameter(name, *type) : nullptr;
}

const Descriptor* DescribeMember(const ClassInfo& owner, std::string_view name) {
    const Member* found = owner.FindMember(name);
    for (const ClassInfo* info = &owner; info && !found; info = info->base)
        for (const Member& member : info->members)
            if (std::ranges::find(member.formerNames, name) != member.formerNames.end()) found = &member;
    return found && found->isPublic ? &Descriptor::Of(owner, *found) : nullptr;
}

const Descriptor* DescribeCommand(const ClassInfo& owner, std::string_view name, std::string_view signature) {
    const auto fits = [&](const Method& method, const std::string& oldParameters = {}) {
        return method.isPublic && !method.isStatic &&
               (signature.empty() ||
                signature == (oldParameters.empty() ? TypeUtils::ObjectTypesAsString(method, false) : oldParameters));
    };
    const Method* found = owner.FindMethod(name, fits);
    for (const ClassInfo* info = &owner; info && !found; info = info->base)
        for (const Method& method : info->methods)
            if (const auto* mark = method.marks.Find<CommandAttribute>();
                mark && mark->OldName == name && fits(method, mark->OldParams))
                found = &method;
    return found ? &Descriptor::Of(owner, *found) : nullptr;
}

}  // namespace

const ClassInfo& Binding::Class() {
    static const ClassInfo info = engine::Describe<Binding>("Tessary.Toolkit.Bindings.Binding")
                                      .Field<&Binding::component>("component")
                                      .Field<&Binding::name>("name")
                                      .Field<&Binding::signature>("signature")
                                      .Field<&Binding::guid>("guid")
                                      .Field<&Binding::routing>("routing")
                                      .Field<&Binding::syncMode>("syncMode")
                                      .Field<&Binding::predictionMode>("predictionMode")
                                      .Field<&Binding::interpolationSettings>("interpolationSettings")
                                      .Field<&Binding::archetypeData>("archetypeData");
    return info;
}

Binding::Binding(const Descriptor& descriptor, engine::Component& component)
    : component(component), name(descriptor.Name), signature(descriptor.parameterTypes), descriptor_(&descriptor) {}

const Descriptor* Binding::FindDescriptor() const {
    if (!component || name.empty()) return nullptr;
    if (signature.empty()) {
        if (auto* animator = dynamic_cast<engine::Animator*>(&*component))
            descriptor_ = DescribeParameter(*animator, name);
        if (!descriptor_) descriptor_ = DescribeMember(component->GetClass(), name);
    }
    if (!descriptor_) descriptor_ = DescribeCommand(component->GetClass(), name, signature);
    return descriptor_;
}

std::string Binding::FullName() const {
    GetDescriptor();  // because the stored name may be a former one
    return component ? TypeUtils::CommandName(component->GetClass(), Name()) : Name();
}

bool Binding::IsMethod() const { return GetDescriptor() ? descriptor_->IsMethod() : !signature.empty(); }

const Method* Binding::GetMethodInfo() const {
    if (GetDescriptor() && descriptor_->method) return descriptor_->method;
    Log::GetLogger<Binding>().Warning(Warning::ToolkitBindingFailedToReloadMethodInfo,
                                      Format("{0}{1} failed to reload MethodInfo.", FullName(), signature));
    return nullptr;
}

MessageTarget Binding::Routing() const {
    return routing.value_or(GetDescriptor() ? descriptor_->DefaultRouting : MessageTarget::AuthorityOnly);
}

SyncMode Binding::GetSyncMode() const {
    return syncMode.value_or(GetDescriptor() ? descriptor_->DefaultSyncMode : SyncMode::Always);
}

bool Binding::IsCurrentlyPredicted(const BindingOwner& owner) const {
    return predictionMode == PredictionMode::InputAuthority ? owner.HasInputAuthority()
                                                            : predictionMode == PredictionMode::Always;
}

std::pair<bool, std::string> Binding::IsBindingValid() const {
    const Descriptor* const descriptor = component ? GetDescriptor() : nullptr;
    if (!descriptor || !descriptor->member) return {true, ""};
    constexpr std::string_view local = "local";
    const bool hasParent = static_cast<bool>(component->GetTransform().Parent());
    if (hasParent &&
        (descriptor->placement == PlacementPart::Rotation || descriptor->placement == PlacementPart::Scale))
        return {false,
                Format("World {0} binding shouldn't be in a child object.", ToLower(ToText(descriptor->placement)))};
    if (!hasParent && descriptor->OwnerType == &engine::Transform::Class() && Name().starts_with(local))
        return {false,
                Format("Local {0} binding shouldn't be in a root object.", ToLower(Name().substr(local.size())))};
    return {true, ""};
}

void Binding::ValidateNotBound() const {
    const Member* const member = GetDescriptor() ? descriptor_->member : nullptr;
    const auto* const mark = member ? member->marks.Find<OnValueSyncedAttribute>() : nullptr;
    if (!mark || mark->SuppressNotBoundError) return;
    Log::GetLogger<Binding>().Warning(
        Warning::ToolkitBindingOnValueSyncedNotSynced,
        Format("'{0}' has a OnValueSyncedAttribute, but is not marked as synced. Consider syncing this member or "
               "removing the attribute. To suppress this error please use the "
               "'OnValueSyncedAttribute.SuppressNotBoundError",
               FullName()),
        {{"component", component}});
}

bool Binding::CreateArchetypeData(SchemaType type, int32_t maxLods) {
    if (archetypeData) return false;
    archetypeData.emplace(type, GetDescriptor() ? descriptor_->valueType : nullptr, IsMethod());
    archetypeData->AddLODStep(maxLods);
    return true;
}

std::shared_ptr<Binding> Binding::Copy(const engine::ObjectMap& copies) const {
    auto copy = std::make_shared<Binding>();
    engine::CopyMembers(copy.get(), this, Class(), copies);
    // Looks the descriptor up once for the template, not for each copy.
    copy->descriptor_ = GetDescriptor();
    return copy;
}

}  // namespace tessary
