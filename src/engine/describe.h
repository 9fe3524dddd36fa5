#pragma once

#include <tuple>

#include "engine/class_info.h"
#include "engine/component.h"

namespace tessary::engine {

namespace detail {

template <class Signature>
struct MethodTraits;
template <class R, class... Parameters>
struct MethodTraits<R (*)(Parameters...)> {
    static constexpr bool isStatic = true;
    using Result = std::remove_cvref_t<R>;
    using Values = std::tuple<std::remove_cvref_t<Parameters>...>;
};
template <class R, class C, class... Parameters>
struct MethodTraits<R (C::*)(Parameters...)> : MethodTraits<R (*)(Parameters...)> {
    static constexpr bool isStatic = false;
};
template <class R, class C, class... Parameters>
struct MethodTraits<R (C::*)(Parameters...) const> : MethodTraits<R (C::*)(Parameters...)> {};

}  // namespace detail

/// Builds the reflection data of a class. Use it once for each class, in its .cpp file:
///
///     const ClassInfo& Door::Class() {
///         static const ClassInfo info = Describe<Door, Component>("Door")
///             .Field<&Door::width>("width").FormerName("size")
///             .Method<&Door::Open>("Open", "speed");
///         return info;
///     }
///
/// The base class must also be described, and must be the first C++ base. Overridden callbacks must be public. Call
/// RegisterClasses({&Door::Class()}) to make the class known to content files and peers.
template <class T, class Base = void>
class Describe {
public:
    explicit Describe(std::string_view fullName);

    /// Classes with a lower number get their callbacks first. The default is the base's number, or 0.
    Describe& ExecutionOrder(int32_t order) {
        info_.executionOrder = order;
        return *this;
    }
    Describe& OnePerObject() {
        info_.isOnePerObject = true;
        return *this;
    }
    /// Adding this component to an object first adds a Required, unless the object has one.
    template <class Required>
    Describe& Requires() {
        info_.requirements.push_back(&DescriptionOf<Required>::Get);
        return *this;
    }

    /// Describes a data member. Content files set it by its name, and Instantiate copies it.
    template <auto field>
    Describe& Field(std::string_view name);
    /// Describes a property with a getter and an optional setter. It is not stored unless Stored follows.
    template <auto getter, auto setter = nullptr>
    Describe& Property(std::string_view name);
    /// Describes a method, static or not, with the names of its parameters. Cast the pointer to an overloaded method.
    template <auto method, class... Names>
    Describe& Method(std::string_view name, Names... parameterNames);

    // These apply to the preceding field, property or method, but FormerName and Stored never to a method: they change
    // the field or property before it. A Mark before all of them applies to the class.
    Describe& FormerName(std::string_view name) {
        info_.members.back().formerNames.emplace_back(name);
        return *this;
    }
    Describe& Stored(bool isStored = true) {
        info_.members.back().isStored = isStored;
        return *this;
    }
    Describe& NotPublic() {
        *isLastPublic_ = false;
        return *this;
    }
    Describe& Mark(std::any mark) {
        lastMarks_->Add(std::move(mark));
        return *this;
    }

    operator ClassInfo() { return std::move(info_); }  // NOLINT: so that the last call can initialise a ClassInfo

private:
    template <class Value>
    Member& AddMember(std::string_view name);

    ClassInfo info_;
    bool* isLastPublic_ = nullptr;
    Marks* lastMarks_ = &info_.marks;
};

template <class T, class Base>
Describe<T, Base>::Describe(std::string_view fullName) {
    info_.fullName = fullName;
    info_.type = &typeid(T);
    if constexpr (!std::is_void_v<Base>) {
        static_assert(std::derived_from<T, Base>);
        info_.base = &DescriptionOf<Base>::Get();
        info_.executionOrder = info_.base->executionOrder;
        info_.isOnePerObject = info_.base->isOnePerObject;
        info_.requirements = info_.base->requirements;
    } else {
        static_assert(!std::derived_from<T, Object> || std::same_as<T, Object>,
                      "name the base: Describe<Door, Component>");
    }
    if constexpr (std::derived_from<T, Component>) {
        info_.hasStart = !std::same_as<decltype(&T::OnStart), void (Component::*)()>;
        info_.steps = {!std::same_as<decltype(&T::OnFixedUpdate), void (Component::*)()>,
                       !std::same_as<decltype(&T::OnUpdate), void (Component::*)()>,
                       !std::same_as<decltype(&T::OnLateUpdate), void (Component::*)()>};
    }
    if constexpr (std::is_default_constructible_v<T>) {
        if constexpr (std::derived_from<T, Object>) {
            info_.createObject = []() -> std::shared_ptr<Object> { return std::make_shared<T>(); };
        } else {
            info_.createRecord = []() -> void* { return new T(); };
        }
    }
    if constexpr (requires(T & target) { target.OnBeforeSerialize(); })
        info_.beforeStoring = [](void* target) { static_cast<T*>(target)->OnBeforeSerialize(); };
    if constexpr (requires(T & target) { target.OnAfterDeserialize(); })
        info_.afterLoading = [](void* target) { static_cast<T*>(target)->OnAfterDeserialize(); };
}

template <class T, class Base>
template <class Value>
Member& Describe<T, Base>::AddMember(std::string_view name) {
    Member& member = info_.members.emplace_back();
    member.name = name;
    member.type = &valueType<Value>;
    member.owner = &DescriptionOf<T>::Get;
    isLastPublic_ = &member.isPublic;
    lastMarks_ = &member.marks;
    return member;
}

template <class T, class Base>
template <auto field>
Describe<T, Base>& Describe<T, Base>::Field(std::string_view name) {
    using Value = std::remove_reference_t<decltype(std::declval<T&>().*field)>;
    Member& member = AddMember<Value>(name);
    member.address = [](void* object) -> void* { return &(static_cast<T*>(object)->*field); };
    if constexpr (detail::IsAssignable<Value>()) {
        member.get = [](const void* object, void* value) {
            *static_cast<Value*>(value) = static_cast<const T*>(object)->*field;
        };
        member.set = [](void* object, const void* value) {
            static_cast<T*>(object)->*field = *static_cast<const Value*>(value);
        };
    }
    member.load = [](void* object, const Json& json, const ContentReader& reader) {
        detail::Load(static_cast<T*>(object)->*field, json, reader);
    };
    member.copy = [](void* to, const void* from, const ObjectMap& copies) {
        detail::Copy(static_cast<T*>(to)->*field, static_cast<const T*>(from)->*field, copies);
    };
    return *this;
}

template <class T, class Base>
template <auto getter, auto setter>
Describe<T, Base>& Describe<T, Base>::Property(std::string_view name) {
    using Value = std::remove_cvref_t<decltype((std::declval<const T&>().*getter)())>;
    Member& member = AddMember<Value>(name);
    member.isStored = false;
    member.get = [](const void* object, void* value) {
        *static_cast<Value*>(value) = (static_cast<const T*>(object)->*getter)();
    };
    if constexpr (!std::same_as<decltype(setter), std::nullptr_t>) {
        member.set = [](void* object, const void* value) {
            (static_cast<T*>(object)->*setter)(*static_cast<const Value*>(value));
        };
        member.load = [](void* object, const Json& json, const ContentReader& reader) {
            Value value{};
            detail::Load(value, json, reader);
            (static_cast<T*>(object)->*setter)(value);
        };
        member.copy = [](void* to, const void* from, const ObjectMap& copies) {
            Value value{};
            detail::Copy(value, Value((static_cast<const T*>(from)->*getter)()), copies);
            (static_cast<T*>(to)->*setter)(value);
        };
    }
    return *this;
}

template <class T, class Base>
template <auto method, class... Names>
Describe<T, Base>& Describe<T, Base>::Method(std::string_view name, Names... parameterNames) {
    using Traits = detail::MethodTraits<decltype(method)>;
    using Result = typename Traits::Result;
    engine::Method& added = info_.methods.emplace_back();
    [&]<class... Values>(std::type_identity<std::tuple<Values...>>) {
        static_assert(sizeof...(Values) == sizeof...(Names), "name each parameter");
        (added.parameters.push_back({std::string(parameterNames), &valueType<Values>}), ...);
        added.call = [](void* object, const Argument* arguments, void* result) {
            const auto invoke = [&]<size_t... i>(std::index_sequence<i...>)->decltype(auto) {
                if constexpr (Traits::isStatic) {
                    return method(*static_cast<const Values*>(arguments[i].value)...);
                } else {
                    return (static_cast<T*>(object)->*method)(*static_cast<const Values*>(arguments[i].value)...);
                }
            };
            if constexpr (std::is_void_v<Result>) {
                invoke(std::index_sequence_for<Values...>());
            } else {
                auto&& returned = invoke(std::index_sequence_for<Values...>());
                if (result) *static_cast<Result*>(result) = std::forward<decltype(returned)>(returned);
            }
        };
    }(std::type_identity<typename Traits::Values>());
    added.name = name;
    added.key = &methodKey<method>;
    added.result = &valueType<Result>;
    added.owner = &DescriptionOf<T>::Get;
    added.isStatic = Traits::isStatic;
    isLastPublic_ = &added.isPublic;
    lastMarks_ = &added.marks;
    return *this;
}

}  // namespace tessary::engine
