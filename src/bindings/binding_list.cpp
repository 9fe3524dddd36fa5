#include "bindings/binding_list.h"

#include <algorithm>

#include "engine/scene_object.h"
#include "foundation/hash.h"
#include "foundation/log/log.h"

namespace tessary {
namespace {

bool HasNetworkedObject(const engine::SceneObject& object) {
    return std::ranges::any_of(object.Components(), [](const engine::Component* component) {
        return component->GetClass().fullName == TypeUtils::SyncClassName;
    });
}

}  // namespace

template <class Fits>
Binding* BindingList::FindValid(Fits fits) const {
    for (const auto& binding : entries_)
        if (binding->IsValid() && fits(*binding)) return binding.get();
    return nullptr;
}

Binding& BindingList::Bind(engine::Component& component, std::string_view name, std::string_view signature) {
    Binding wanted;
    wanted.component = component;
    wanted.name = name;
    wanted.signature = signature;
    const Descriptor* descriptor = wanted.GetDescriptor();
    if (!descriptor || (descriptor->member && !TypeUtils::IsValidBinding(*descriptor->member)) ||
        (descriptor->method && !TypeUtils::IsValidBinding(*descriptor->method))) {
        throw ArgumentException(Format("{0}{1} cannot be bound.", wanted.FullName(), signature), "name");
    }
    Binding* const added = AddBinding(component, *descriptor);
    return added ? *added : *GetBindingForDescriptor(*descriptor, component);
}

Binding* BindingList::AddBinding(engine::Component& component, const Descriptor& descriptor) {
    if (GetBindingForDescriptor(descriptor, component)) return nullptr;
    return &Append(std::make_shared<Binding>(descriptor, component));
}

Binding& BindingList::Append(std::shared_ptr<Binding> binding) {
    // Commands are sent with their guid, so each peer must generate the same one.
    for (int twin = 0; binding->guid.empty(); ++twin) {
        const std::string_view owner =
            binding->component ? binding->component->GetClass().fullName : std::string_view();
        const std::string guid =
            SHA1Hash(Format("{0}.{1}{2} {3}", owner, binding->name, binding->signature, twin)).substr(0, 32);
        if (std::ranges::find(entries_, guid, &Binding::guid) == entries_.end()) binding->guid = guid;
    }
    MarkChanged();
    return *entries_.emplace_back(std::move(binding));
}

void BindingList::AddRequired(const engine::SceneObject& object) {
    for (engine::Component* component : object.Components()) AddRequired(*component);
    for (const auto& child : object.GetTransform().Children())
        if (!HasNetworkedObject(child->GetObject())) AddRequired(child->GetObject());
}

void BindingList::AddRequired(engine::Component& component) {
    const engine::ClassInfo& owner = component.GetClass();
    if (TypeUtils::IsNonBindableType(owner)) return;
    for (const engine::ClassInfo* info = &owner; info; info = info->base) {
        for (const engine::Member& member : info->members)
            if (member.marks.Find<SyncAttribute>()) AddBinding(component, Descriptor::Of(owner, member));
        for (const engine::Method& method : info->methods) {
            if (!method.marks.Find<CommandAttribute>()) continue;
            if (TypeUtils::IsValidBinding(method)) {
                AddBinding(component, Descriptor::Of(owner, method));
            } else {
                Log::GetLogger<Binding>().Error(
                    Error::ToolkitBindingIncompatible,
                    "A command must be public and return nothing, and all its parameters need types that can be sent.",
                    {{"member", TypeUtils::CommandName(owner, method.name)}});
            }
        }
    }
}

bool BindingList::RemoveBinding(const engine::Component& component, const Descriptor& descriptor) {
    const Binding* const found = GetBindingForDescriptor(descriptor, component);
    if (!found) return false;
    std::erase_if(entries_, [&](const auto& binding) { return binding.get() == found; });
    MarkChanged();
    return true;
}

Binding* BindingList::GetBindingForDescriptor(const Descriptor& descriptor, const engine::Component& component) const {
    return FindValid([&](const Binding& binding) {
        return &*binding.component == &component && binding.GetDescriptor() && *binding.GetDescriptor() == descriptor;
    });
}

Binding* BindingList::TryGetBinding(const engine::ClassInfo& componentType, std::string_view bindingName) const {
    return FindValid([&](const Binding& binding) {
        return &binding.component->GetClass() == &componentType && binding.GetDescriptor() &&
               binding.Name() == bindingName;
    });
}

Binding* BindingList::TryGetBindingByGuid(std::string_view guid) const {
    return FindValid([&](const Binding& binding) { return binding.guid == guid; });
}

Binding* BindingList::Find(const engine::Component& component, std::string_view bindingName) const {
    return FindValid([&](const Binding& binding) {
        return &*binding.component == &component && binding.GetDescriptor() && binding.Name() == bindingName;
    });
}

Binding* BindingList::Find(PlacementPart placement) const {
    return FindValid([&](const Binding& binding) {
        return binding.GetDescriptor() && binding.GetDescriptor()->placement == placement;
    });
}

void BindingList::Load(const Json& json, const engine::ContentReader& reader) {
    entries_.clear();
    MarkChanged();
    ForEachElement(json, [&](const Json& element) {
        auto binding = std::make_shared<Binding>();
        engine::LoadMembers(binding.get(), Binding::Class(), element, reader);
        Append(std::move(binding));
    });
}

void BindingList::CopyFrom(const BindingList& other, const engine::ObjectMap& copies) {
    Entries copied;
    copied.reserve(other.size());
    for (const auto& binding : other) copied.push_back(binding->Copy(copies));
    entries_ = std::move(copied);
    MarkChanged();
}

}  // namespace tessary
