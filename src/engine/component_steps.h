#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "engine/class_info.h"

namespace tessary::engine {

class Component;

/// Components in the order in which they joined. Who leaves does so in constant time and leaves a gap, so that the list
/// can be walked meanwhile.
class ComponentList {
public:
    explicit ComponentList(size_t place) : place_(place) {}

    void Add(Component& component);
    void Remove(Component& component);
    void CloseGaps();
    const std::vector<Component*>& Components() const { return components_; }  ///< with a null in each gap

private:
    size_t place_;  ///< which of a component's places is its place in this list
    size_t gaps_ = 0;
    std::vector<Component*> components_;
};

/// Who takes part in the steps of a frame, and the calls in their order.
class ComponentSteps {
public:
    /// The component takes part from the next step on. Its OnStart comes before its first fixed or frame update.
    void Join(Component& component);
    void Leave(Component& component);
    void Run(ComponentStep step);

private:
    template <class Visit>
    void VisitLists(const Component& component, Visit visit);
    template <auto callback>
    void RunAll(ComponentStep step, std::string_view name);
    void AdmitWaiting(bool mayStart);

    std::array<std::map<int32_t, ComponentList>, 3> members_;  ///< by step and execution order
    ComponentList waiting_{3};
    std::vector<Component*> admitted_;
};

}  // namespace tessary::engine
