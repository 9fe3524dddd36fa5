#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "bindings/binding.h"

namespace tessary {

/// The bindings of one networked object, in an order that is the same on all peers. Content files store them as a list.
/// Entries have shared ownership, so a caller can keep using one after game code has removed it.
class BindingList {
public:
    using Entries = std::vector<std::shared_ptr<Binding>>;
    Entries::const_iterator begin() const { return entries_.begin(); }
    Entries::const_iterator end() const { return entries_.end(); }
    size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    Binding& operator[](size_t index) const { return *entries_[index]; }

    /// Binds a member, an animator parameter or a method by its name, or gives the binding that it has. Throws
    /// ArgumentException when the component has nothing of that name that can be bound.
    Binding& Bind(engine::Component& component, std::string_view name, std::string_view signature = {});
    /// Null when there is such a binding already.
    Binding* AddBinding(engine::Component& component, const Descriptor& descriptor);
    /// Binds what is marked as synced or as a command, on this object and on those below it that have no networked
    /// object of their own.
    void AddRequired(const engine::SceneObject& object);
    bool RemoveBinding(const engine::Component& component, const Descriptor& descriptor);

    // The look-ups pass over bindings whose component is gone, and answer null for none.
    Binding* GetBindingForDescriptor(const Descriptor& descriptor, const engine::Component& component) const;
    /// By the exact class of the component.
    Binding* TryGetBinding(const engine::ClassInfo& componentType, std::string_view bindingName) const;
    Binding* TryGetBindingByGuid(std::string_view guid) const;
    Binding* Find(const engine::Component& component, std::string_view bindingName) const;
    Binding* Find(PlacementPart placement) const;

    /// Moves with each change of the list. Call MarkChanged after changing the settings of a living object's binding.
    uint32_t Version() const { return version_; }
    void MarkChanged() { ++version_; }

    void Load(const Json& json, const engine::ContentReader& reader);
    void CopyFrom(const BindingList& other, const engine::ObjectMap& copies);

private:
    Binding& Append(std::shared_ptr<Binding> binding);
    void AddRequired(engine::Component& component);
    template <class Fits>
    Binding* FindValid(Fits fits) const;

    Entries entries_;
    uint32_t version_ = 0;
};

}  // namespace tessary
