#pragma once

#include <string_view>

#include "foundation/type_name.h"

namespace tessary {

[[noreturn]] void FailMissingSingleton(std::string_view typeName);

/// The base class of settings assets that have a single instance and are loaded before any scene. The engine owns them,
/// and enables and disables them. Main thread only.
template <class T>
class PreloadedSingleton {
public:
    /// Returns the instance. If no such asset was loaded, throws an error that says how to add one.
    static T& Instance() {
        if (!instance_) FailMissingSingleton(TypeName<T>());
        return *instance_;
    }
    static T* InstanceUnsafe() { return instance_; }  ///< null if there is none

    bool IsActiveInstance() const { return instance_ == this; }

    /// Makes this object the instance. Returns false if there already is another one. The owner must then destroy this
    /// object, but not during the call.
    virtual bool OnEnable() {
        if (!instance_) instance_ = static_cast<T*>(this);
        return IsActiveInstance();
    }
    virtual void OnDisable() {
        if (IsActiveInstance()) instance_ = nullptr;
    }

protected:
    PreloadedSingleton() = default;
    PreloadedSingleton(const PreloadedSingleton&) {}  // a copy is never the instance
    PreloadedSingleton& operator=(const PreloadedSingleton&) { return *this; }
    ~PreloadedSingleton() {
        if (IsActiveInstance()) instance_ = nullptr;
    }

private:
    static inline T* instance_ = nullptr;
};

}  // namespace tessary
