#pragma once

#include <optional>
#include <string>
#include <vector>

#include "schema/record/command_record.h"
#include "toolkit/sync/command_sender.h"

namespace tessary {

class Binding;
class TessaryBridge;
class TessarySync;

/// Sends and receives the commands of one networked object. A command uses its own record if the object has a script,
/// and the generic record otherwise; the steps are the same. The handler is stateless: it looks commands up in the
/// object's bindings, and the object creates one for each call.
class CommandsHandler {
public:
    explicit CommandsHandler(TessarySync& sync) : sync_(sync) {}

    /// Whether the routing of a command allows the target. Only AuthorityOnly excludes targets.
    static bool CanRouteMessage(MessageTarget target, MessageTarget routing);

    /// Completes all checks of the command before it runs on any peer.
    bool SendCommand(const CommandRequest& request);
    void HandleCommand(const CommandRecord& command, MessageTarget target);
    void HandleGenericCommand(std::string_view commandGuid, MessageTarget target, Octets data,
                              std::span<const Entity> entityIDs);

private:
    /// A method of one component, and how the call is sent.
    struct Command {
        engine::Ref<engine::Component> receiver;
        const engine::Method* method;
        MessageTarget routing;
        const Binding* binding;   ///< valid until game code runs
        const CommandType* type;  ///< null if the object uses reflection
        std::optional<CommandRecord> record;
    };
    using Commands = std::vector<Command>;
    struct SendTo {
        bool self, others;
    };

    // Each of these logs the reason if it returns no commands, no target or false.
    Commands FindBaked(const CommandRequest& request) const;
    Commands FindReflected(const CommandRequest& request) const;
    bool ValidateEntities(const CommandRequest& request) const;
    SendTo WhoToSendTo(const CommandRequest& request) const;
    bool ValidateReceivers(const CommandRequest& request, const Commands& commands) const;
    bool MakeRecord(const CommandRequest& request, Command& command, SendTo to) const;
    bool OwnsFirstObject(const CommandRequest& request) const;
    bool Send(const CommandRequest& request, const engine::Ref<TessaryBridge>& bridge, Entity entity,
              CommandRecord record) const;
    bool AcceptsRouting(MessageTarget target, MessageTarget routing) const;

    void ReceiveBaked(const CommandRecord& record, MessageTarget target);
    void LogBindingMissing(std::string_view guid) const;
    bool IsConnected() const;
    std::string Unable(const CommandRequest& request) const;

    TessarySync& sync_;
};

}  // namespace tessary
