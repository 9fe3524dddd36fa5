#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "engine/class_info.h"
#include "engine/walked_list.h"

namespace tessary::engine {

class Component;

/// Tracks which components take part in each step of a frame, and calls them in execution order.
class ComponentSteps {
public:
    /// Adds a component, which takes part from the next step on. OnStart runs before its first fixed or frame update.
    void Join(Component& component);
    void Leave(Component& component);
    void Run(ComponentStep step);

private:
    template <class Visit>
    void VisitLists(Component& component, Visit visit);
    template <auto callback>
    void RunAll(ComponentStep step, std::string_view name);
    void AdmitWaiting(bool mayStart);

    using ByOrder =
        std::map<int32_t, WalkedList<Component>>;  ///< the keys are execution orders, so nothing needs sorting
    std::array<ByOrder, 3> members_;               ///< by step
    ByOrder waiting_;
    std::vector<Component*> admitted_;
};

}  // namespace tessary::engine
