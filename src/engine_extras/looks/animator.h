#pragma once

#include <cstdint>
#include <deque>
#include <string_view>
#include <variant>

#include "engine/component.h"
#include "engine/value_type.h"
#include "engine_extras/looks/poses.h"

/// An animator holds named parameters that describe what a body is doing. Scripts write them, peers sync them, and the
/// window shows the matching pose.
namespace tessary::engine {

/// Returns the number that identifies a parameter (FNV-1a). It is the same in all processes.
constexpr int32_t HashName(std::string_view name) {
    uint32_t hash = 2166136261u;
    for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 16777619u;
    return static_cast<int32_t>(hash);
}

template <class T>
concept AnimatorValue = std::same_as<T, int32_t> || std::same_as<T, float> || std::same_as<T, bool>;

/// Holds the animation parameters of an object. The content file lists them with their initial values, and a file that
/// builds on a template adds to the template's list:
///
///     "parameters": {"integers": {"State": 0}, "floats": {"Vertical": 0}, "bools": {"Grounded": true}}
///
/// If a hash is unknown or has another type, reading returns 0 or false and writing does nothing. The animator can be
/// used before it wakes.
class Animator : public Component {
public:
    static const ClassInfo& Class();
    void OnEnabled() override;

    /// Declares a parameter, or sets the existing one with this name. Throws if that has another type.
    template <AnimatorValue T>
    void Add(std::string_view name, T value = {}) {
        parameters_.Add(name, value);
    }
    /// Returns the address of the value, which is valid as long as the animator lives, or null if there is none.
    template <AnimatorValue T>
    T* Find(int32_t hash) {
        return std::get_if<T>(parameters_.Find(hash));
    }
    template <AnimatorValue T>
    T Get(int32_t hash) const {
        const T* const value = const_cast<Animator*>(this)->Find<T>(hash);
        return value ? *value : T{};
    }
    template <AnimatorValue T>
    void Set(int32_t hash, T value) {
        if (T* const place = Find<T>(hash)) *place = value;
    }
    /// Sets a bool parameter to true until the next frame has been drawn.
    void SetTrigger(int32_t hash);

    float speed = 1;
    Ref<Poses> poses;

private:
    class Parameters {
    public:
        using Value = std::variant<int32_t, float, bool>;
        void Add(std::string_view name, Value value);
        Value* Find(int32_t hash);

        void Load(const Json& json, const ContentReader& reader);
        void CopyFrom(const Parameters& other, const ObjectMap& copies);

    private:
        std::vector<int32_t> hashes_;
        std::deque<Value> values_;  ///< in the same order; a deque, because callers keep addresses of the values
    };

    Parameters parameters_;
};

}  // namespace tessary::engine
