#pragma once

#include <string>

#include "engine/object.h"

namespace tessary::engine {

/// An asset is data that belongs to no scene, such as settings or a list that several objects share. It is loaded from
/// a content file or created at run time; see assets.h.
class Asset : public Object {
public:
    static const ClassInfo& Class();

    virtual void OnEnabled() {}    ///< after all its members have been loaded; the asset may destroy itself here
    virtual void OnDisabled() {}   ///< before it is destroyed
    virtual void OnDestroyed() {}  ///< the asset counts as alive until this returns
    /// Called by Assets::ReleaseMemory, never automatically when memory is short. Free all that can be loaded again on
    /// its next use.
    virtual void OnReleaseMemory() {}

    const std::string& Name() const override { return name_; }
    void SetName(std::string name) { ChangeName(name_, std::move(name)); }

private:
    friend class Lifecycle;
    std::string name_;
    bool isEnabled_ = false;
};

}  // namespace tessary::engine
