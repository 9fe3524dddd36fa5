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

    /// Returns the binding of a member, animator parameter or method, and creates it if necessary. Throws an
    /// ArgumentException if the component has no bindable member or method with this name.
    Binding& Bind(engine::Component& component, std::string_view name, std::string_view signature = {});
    /// Returns null if there already is such a binding.
    Binding* AddBinding(engine::Component& component, const Descriptor& descriptor);
    /// Binds everything that is marked as synced or as a command, on this object and on its children without a
    /// TessarySync of their own.
    void AddRequired(const engine::SceneObject& object);
    bool RemoveBinding(const engine::Component& component, const Descriptor& descriptor);

    // These skip bindings whose component has been destroyed, and return null if there is no match.
    Binding* GetBindingForDescriptor(const Descriptor& descriptor, const engine::Component& component) const;
    /// Finds a binding by the exact class of its component.
    Binding* TryGetBinding(const engine::ClassInfo& componentType, std::string_view bindingName) const;
    Binding* TryGetBindingByGuid(std::string_view guid) const;
    Binding* Find(const engine::Component& component, std::string_view bindingName) const;
    Binding* Find(PlacementPart placement) const;

    /// Increases with each change of the list. Call MarkChanged after changing the settings of a binding that is in
    /// use.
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
