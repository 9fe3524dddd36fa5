#pragma once

#include <initializer_list>
#include <span>
#include <string_view>
#include <tuple>

#include "engine/class_info.h"
#include "engine/component.h"
#include "foundation/net/ids.h"

namespace tessary {

/// The arguments of a command that is called by name, as in {3, std::string("hello")}. Their types must match the
/// method's exactly. They refer to the values without copying them, so they are valid for one call only.
struct CommandArguments : std::span<const engine::Argument> {
    CommandArguments() = default;
    CommandArguments(std::span<const engine::Argument> values) : span(values) {}  // NOLINT
    CommandArguments(std::initializer_list<engine::Argument> values) : span(values.begin(), values.size()) {}
};

/// One call of a command, in the form that all overloads of SendCommand produce.
struct CommandRequest {
    const engine::ClassInfo& targetType;
    std::string_view methodName;
    MessageTarget target;
    CommandArguments arguments;
    ChannelID channel = ChannelID::Default;
    bool sendToAllBindings = false;               ///< whether it runs on all components that bind it
    const engine::Component* receiver = nullptr;  ///< if set, it runs only on this component
};

namespace detail {

template <class Method>
struct CommandTraitsOf;
template <class Class, class... Parameters>
struct CommandTraitsOf<void (Class::*)(Parameters...)> {
    using Receiver = Class;
    using Values = std::tuple<std::remove_cvref_t<Parameters>...>;
};
template <class Class, class... Parameters>
struct CommandTraitsOf<void (Class::*)(Parameters...) const> : CommandTraitsOf<void (Class::*)(Parameters...)> {};

}  // namespace detail

/// The SendCommand overloads of TessarySync, with which game code calls a method of a networked object on other peers.
///
///     sync.SendCommand<&Lamp::Flash>(lamp, MessageTarget::All, 0.5f);     // checked while compiling
///     sync.SendCommand<Lamp>("Flash", MessageTarget::All, {0.5f});        // by name
///
/// If this peer is a target, the method runs before the call returns, and its exceptions reach the caller. The result
/// is true if the command ran or was sent as its target requires; a rejection is logged. Ordered commands arrive in the
/// order in which they were sent.
class CommandSender {
public:
    template <auto method>
    using ReceiverOf = engine::Ref<typename detail::CommandTraitsOf<decltype(method)>::Receiver>;

    virtual bool SendCommand(const CommandRequest& request) = 0;

    template <auto method, class... Arguments>
    bool SendCommand(const ReceiverOf<method>& receiver, MessageTarget target, Arguments&&... arguments) {
        return SendTyped<method>(receiver.OrNull(), target, ChannelID::Default, std::forward<Arguments>(arguments)...);
    }
    template <auto method, class... Arguments>
    bool SendOrderedCommand(const ReceiverOf<method>& receiver, MessageTarget target, Arguments&&... arguments) {
        return SendTyped<method>(receiver.OrNull(), target, ChannelID::Ordered, std::forward<Arguments>(arguments)...);
    }

    // By name. The "ToChildren" functions call the method on all components of the class that bind it.

    bool SendCommand(const engine::ClassInfo& type, std::string_view method, MessageTarget target,
                     CommandArguments arguments = {}) {
        return SendCommand({type, method, target, arguments});
    }
    bool SendCommandToChildren(const engine::ClassInfo& type, std::string_view method, MessageTarget target,
                               CommandArguments arguments = {}) {
        return SendCommand({type, method, target, arguments, ChannelID::Default, true});
    }
    bool SendOrderedCommand(const engine::ClassInfo& type, std::string_view method, MessageTarget target,
                            CommandArguments arguments = {}) {
        return SendCommand({type, method, target, arguments, ChannelID::Ordered});
    }
    bool SendOrderedCommandToChildren(const engine::ClassInfo& type, std::string_view method, MessageTarget target,
                                      CommandArguments arguments = {}) {
        return SendCommand({type, method, target, arguments, ChannelID::Ordered, true});
    }

    template <class T>
    bool SendCommand(std::string_view method, MessageTarget target, CommandArguments arguments = {}) {
        return SendCommand(T::Class(), method, target, arguments);
    }
    template <class T>
    bool SendCommandToChildren(std::string_view method, MessageTarget target, CommandArguments arguments = {}) {
        return SendCommandToChildren(T::Class(), method, target, arguments);
    }
    template <class T>
    bool SendOrderedCommand(std::string_view method, MessageTarget target, CommandArguments arguments = {}) {
        return SendOrderedCommand(T::Class(), method, target, arguments);
    }
    template <class T>
    bool SendOrderedCommandToChildren(std::string_view method, MessageTarget target, CommandArguments arguments = {}) {
        return SendOrderedCommandToChildren(T::Class(), method, target, arguments);
    }

protected:
    ~CommandSender() = default;
    virtual bool ExecuteSendCommand(const engine::Component* receiver, const char* methodKey, MessageTarget target,
                                    ChannelID channel, CommandArguments arguments) = 0;

private:
    template <auto method, class... Arguments>
    bool SendTyped(const engine::Component* receiver, MessageTarget target, ChannelID channel,
                   Arguments&&... arguments) {
        using Values = typename detail::CommandTraitsOf<decltype(method)>::Values;
        static_assert(sizeof...(Arguments) == std::tuple_size_v<Values>, "give one argument for each parameter");
        const Values values = {std::forward<Arguments>(arguments)...};
        const auto send = [&](const auto&... value) {
            const std::array<engine::Argument, sizeof...(value)> list{engine::Argument(value)...};
            return ExecuteSendCommand(receiver, &engine::methodKey<method>, target, channel,
                                      std::span<const engine::Argument>(list));
        };
        return std::apply(send, values);
    }
};

}  // namespace tessary
