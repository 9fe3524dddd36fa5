/*
 * Sends the commands of one TessarySync, running them here if this peer is a target, and runs
 * those that arrive from other peers. Sending finds the bound methods, checks entities, target and
 * routing, builds the records, and only then calls methods or hands records to the client. Baked
 * commands have their own record type, while reflected ones are packed into a generic command;
 * later steps tell them apart by whether Command::type is set. Receiving finds the binding by
 * record type or by guid and checks the routing again before the call.
 */
#include "toolkit/sync/commands_handler.h"

#include "bindings/generic_command_args.h"
#include "core/client_core.h"
#include "foundation/log/printable.h"
#include "toolkit/bridge/tessary_bridge.h"
#include "toolkit/impl.h"
#include "toolkit/sync/baked_script.h"
#include "toolkit/sync/command_arguments.h"
#include "toolkit/sync/tessary_sync.h"

// The log lines of this file contain no argument values except the names of objects, because a command may contain a
// password.
namespace tessary {
namespace {

std::string CommandNameOf(const CommandRequest& request) {
    return TypeUtils::CommandName(request.targetType, request.methodName);
}

// Explains a name that no baked row has for the class or its bases. The cases are tried in order
// and the first that fits is reported: if the only method of that name is private and static, the
// first two searches fail, and the text says that it must be non-static but not that it is
// private.
std::string WhyNotRegistered(const engine::ClassInfo& type, std::string_view name) {
    const auto find = [&](bool isPublic, bool isStatic) {
        return type.FindMethod(name, [&](const engine::Method& found) {
            return found.isPublic == isPublic && found.isStatic == isStatic;
        });
    };
    if (const engine::Method* const method = find(true, false)) {
        if (method->marks.Find<CommandAttribute>())
            return "command was not found. Try rebuilding Network code using 'tessary > Bake'.";
        return Format(
            "command was not found. Make sure that the method '{0}' has been marked as a command on the component of "
            "type '{1}' using the Configuration window, or add the [Command] attribute to it. After this, try "
            "rebuilding Network code using 'tessary > Bake'.",
            name, type.fullName);
    }
    if (find(false, false))
        return Format("Method '{0}' on component of '{1}' needs to be public.", name, type.fullName);
    if (find(false, true) || find(true, true))
        return Format("Method '{0}' on component of type '{1}' needs to be non-static.", name, type.fullName);
    return Format(
        "No method by the name '{0}' exists on target type '{1}'. Check that the correct target type and method name "
        "are being used when sending the command.",
        name, type.fullName);
}

void LogArgumentMismatch(const Logger& logger, const CommandRequest& request, const engine::Method& method) {
    const auto& parameters = method.parameters;
    if (parameters.size() != request.arguments.size())
        return logger.Error(Error::ToolkitSyncCommandArgCountMismatch,
                            Format("command arguments count mismatch for {0}. Expected {1} but got {2}",
                                   CommandNameOf(request), parameters.size(), request.arguments.size()));
    // The loop has no bound of its own. It relies on equal counts, which were checked above, and
    // on at least one pair of types being different, because the method has rejected these
    // arguments. With parameters (int, float) and arguments (int, string), it stops at index 1 and
    // the message names float and string.
    size_t index = 0;
    while (parameters[index].type == request.arguments[index].type) ++index;
    logger.Error(
        Error::ToolkitSyncCommandArgTypeMismatch,
        Format("command argument {0} type mismatch for {1}. Expected {2} but got {3}", index, CommandNameOf(request),
               parameters[index].type->fullName(), request.arguments[index].type->fullName()));
}

// Tests the component first, so callers may dereference it once this has returned true. If the
// request names a receiver, only bindings of that very object pass.
bool IsMeant(const CommandRequest& request, const Binding& binding) {
    return binding.component && (!request.receiver || &*binding.component == request.receiver);
}

}  // namespace

// Sending.

bool CommandsHandler::CanRouteMessage(MessageTarget target, MessageTarget routing) {
    // Only a routing of AuthorityOnly restricts anything: target All with routing AuthorityOnly
    // gives false, while target AuthorityOnly passes with each routing.
    return routing != MessageTarget::AuthorityOnly || target == MessageTarget::AuthorityOnly;
}

bool CommandsHandler::IsConnected() const { return sync_.TessaryBridge() && sync_.TessaryBridge()->IsConnected(); }

std::string CommandsHandler::Unable(const CommandRequest& request) const {
    return Format("Unable to send command '{0}' to '{1}':", CommandNameOf(request), sync_.Name());
}

bool CommandsHandler::SendCommand(const CommandRequest& request) {
    Commands commands = sync_.usingReflection ? FindReflected(request) : FindBaked(request);
    // The entity check is skipped offline, where no record leaves this peer and the object needs
    // no entity.
    if (commands.empty() || (IsConnected() && !ValidateEntities(request))) return false;
    const SendTo to = WhoToSendTo(request);
    if ((!to.self && !to.others) || !ValidateReceivers(request, commands)) return false;
    // Separate from the loop below, so that if the arguments cannot be written for the second of
    // two components, the method has not yet run on the first.
    for (Command& command : commands)
        if (!MakeRecord(request, command, to)) return false;

    // Game code runs from here on. It may remove the object from its bridge while the entity still exists.
    const engine::Ref<TessaryBridge> bridge = sync_.TessaryBridge();
    const Entity entity = sync_.EntityID();
    for (Command& command : commands) {
        // The receiver is tested for each command, because the method called on an earlier
        // component may have destroyed this one. With a record type, the arguments are read back
        // from the record instead of taken from the caller.
        if (to.self && command.receiver && command.type) {
            const ArgumentValues values = ReadCommandArguments(*command.record, *command.method, sync_);
            command.method->Call(*command.receiver, values.Arguments());
        } else if (to.self && command.receiver) {
            command.method->Call(*command.receiver, request.arguments);
        }
        // Must follow the local call, which still reads the record that is moved away here. If the
        // method throws, this command and those after it are not sent. If sending fails, the
        // remaining components are skipped, although the earlier calls have taken effect.
        if (to.others && !Send(request, bridge, entity, std::move(*command.record))) return false;
    }
    return true;
}

// Goes from the requested class up through its bases and stops at the first class whose rows name
// the method, so a request for a derived class finds a command baked for its base. One class can
// yield several commands, one for each component, while Takes picks the overload.
CommandsHandler::Commands CommandsHandler::FindBaked(const CommandRequest& request) const {
    const auto rows =
        sync_.BakedScript() ? sync_.BakedScript()->Commands() : std::span<const TessarySyncBaked::Command>();
    for (const engine::ClassInfo* type = &request.targetType; type; type = type->base) {
        bool isNamed = false;
        Commands commands;
        for (const TessarySyncBaked::Command& row : rows) {
            if (row.component != type || row.method->name != request.methodName) continue;
            // Set before the arguments are checked, so a class that names the method ends the
            // search even if no overload fits. The bases are then not tried, much as a method in a
            // derived C++ class hides those of the same name.
            isNamed = true;
            const Binding* const binding = sync_.bindings.TryGetBindingByGuid(row.id);
            if (binding && IsMeant(request, *binding) && row.method->Takes(request.arguments))
                commands.push_back(
                    {binding->component, binding->GetMethodInfo(), binding->Routing(), binding, row.type});
        }
        if (!commands.empty()) return commands;
        if (!isNamed) continue;

        // Separates a binding of that name that exists but could not be used from a method that is
        // not bound on the wanted component.
        const bool isBound = std::ranges::any_of(sync_.bindings, [&](const auto& binding) {
            return IsMeant(request, *binding) && binding->Name() == request.methodName;
        });
        sync_.GetLogger().Error(
            Error::ToolkitCommandBakedSendMissing,
            isBound ? Format("{0} command {1}{2} was not found. Check the command's name and parameters, or Bake again",
                             Unable(request), CommandNameOf(request),
                             TypeUtils::ObjectTypesAsString(request.arguments, true))
                    : Unable(request) + " command is not registered. This command will not be sent.");
        return {};
    }
    sync_.GetLogger().Error(Error::ToolkitSyncCommandInvalidName,
                            Unable(request) + " " + WhyNotRegistered(request.targetType, request.methodName));
    return {};
}

// Compares classes by identity and does not look at bases, unlike FindBaked: a component of a
// derived class does not match a request for its base class.
CommandsHandler::Commands CommandsHandler::FindReflected(const CommandRequest& request) const {
    Commands commands;
    const engine::Method* misfit = nullptr;
    for (const auto& binding : sync_.bindings) {
        if (!IsMeant(request, *binding) || &binding->component->GetClass() != &request.targetType) continue;
        if (!binding->IsMethod() || binding->Name() != request.methodName) continue;
        const engine::Method* const method = binding->GetMethodInfo();
        if (method && method->Takes(request.arguments)) {
            // Leaves the record type out, which makes MakeRecord and SendCommand treat the command
            // as generic.
            commands.push_back({binding->component, method, binding->Routing(), binding.get()});
        } else if (!misfit) {
            // Keeps the first method of this name that does not fit, for the log. It matters only
            // if no overload fits at all. A binding without method info leaves it null, so a later
            // one can still fill it.
            misfit = method;
        }
    }
    if (!commands.empty()) return commands;

    const Logger logger = sync_.GetLogger();
    if (misfit) {
        LogArgumentMismatch(logger, request, *misfit);
        return {};
    }
    logger.Warning(Warning::ToolkitCommandMissing,
                   Format("We couldn't find a method with name '{0}' among the bindings on '{1}'.",
                          CommandNameOf(request), sync_.Name()));
    logger.Error(Error::ToolkitCommandSendReflectedBindings,
                 Format("Trying to send command '{0}' to '{1}', but it's not found. This message will not be sent.",
                        CommandNameOf(request), sync_.Name()));
    return {};
}

// Requires a valid entity for the object itself and for each object among the arguments. Null
// references and plain values pass, as there is no entity to look up. All failing arguments are
// collected, so one warning names them together.
bool CommandsHandler::ValidateEntities(const CommandRequest& request) const {
    if (!sync_.EntityID().IsValid()) {
        sync_.GetLogger().Warning(Warning::ToolkitSyncCommandMissingEntity,
                                  Format("Trying to send command '{0}' to '{1}', which has no associated entity. This "
                                         "message will not be sent. {2}",
                                         CommandNameOf(request), sync_.Name(), sync_.ToString()));
        return false;
    }
    std::string strangers;
    for (const engine::Argument& argument : request.arguments) {
        const ReferenceKind kind = TypeUtils::GetReferenceKind(argument.type);
        engine::Object* const object = kind == ReferenceKind::None ? nullptr : argument.type->getTarget(argument.value);
        if (object && !sync_.MapToEntityId(object, kind).IsValid())
            strangers += Format("\nArgument '{0}' of type '{1}' is not synchronized with the network.",
                                object->ToString(), argument.type->fullName());
    }
    if (strangers.empty()) return true;
    sync_.GetLogger().Warning(Warning::ToolkitCommandValidateArguments,
                              Unable(request) + strangers +
                                  " Make sure the object is active in the hierarchy, has a TessarySync component, and "
                                  "you're connected to a Room/World through the TessaryBridge.");
    return false;
}

CommandsHandler::SendTo CommandsHandler::WhoToSendTo(const CommandRequest& request) const {
    SendTo to{};
    switch (request.target) {
        case MessageTarget::AuthorityOnly:
            // Exactly one of the two is true: a peer with state authority runs the command itself,
            // and a peer without it sends it.
            to = {sync_.HasStateAuthority(), !sync_.HasStateAuthority()};
            break;
        case MessageTarget::All:
            to = {true, true};
            break;
        case MessageTarget::Other:
            to = {false, true};
            break;
        default:
            throw ArgumentOutOfRangeException("target", ToText(request.target));
    }
    // Offline, All shrinks from {true, true} to {true, false} and still runs here. Other becomes
    // {false, false}, as does AuthorityOnly on a peer without authority, and these cases get the
    // warning.
    to.others &= IsConnected();
    if (!to.self && !to.others)
        sync_.GetLogger().Warning(Warning::ToolkitCommandBridgeDisconnected,
                                  Format("Unable to send command {0} to other nodes when TessaryBridge is disconnected",
                                         CommandNameOf(request)));
    return to;
}

bool CommandsHandler::ValidateReceivers(const CommandRequest& request, const Commands& commands) const {
    // Several matches are accepted only if the caller asked for all bindings or named a receiver.
    // Two children that both bind the method are otherwise ambiguous, and it runs on neither.
    if (commands.size() > 1 && !request.receiver && !request.sendToAllBindings) {
        std::string text = Format(
            "Trying to send a single command, but {0} is bound to more than one component. If it is intended, please "
            "use the SendCommandToComponentsInChildren method instead.",
            CommandNameOf(request));
        if (sync_.usingReflection) {
            text += " Bound components: ";
            for (const Command& command : commands) text += "\n- " + command.receiver->Name();
        }
        sync_.GetLogger().Error(
            sync_.usingReflection ? Error::ToolkitCommandValidateBindings : Error::ToolkitCommandNumCommandBindings,
            text);
        return false;
    }
    // One component whose routing forbids the target stops the command for all of them.
    for (const Command& command : commands) {
        if (CanRouteMessage(request.target, command.routing)) continue;
        sync_.GetLogger().Error(
            Error::ToolkitSyncCommandInvalidRouting,
            {{"target", request.target}, {"routing allowed", command.routing}, {"entity", sync_.EntityID()}});
        return false;
    }
    // On an orphaned entity only commands for the authority are refused; All and Other go on.
    if (request.target != MessageTarget::AuthorityOnly || !sync_.IsOrphaned()) return true;
    sync_.GetLogger().Warning(Warning::ToolkitCommandValidateAuthorityOrphaned,
                              Format("Trying to send command '{0}' on '{1}' to {2}, but the entity is orphaned. This "
                                     "command will not be sent.",
                                     CommandNameOf(request), sync_.Name(), request.target));
    return false;
}

// Fills command.record, or returns false to stop the whole request. A command with a type needs
// its record even for a purely local call. A generic one gets a record only if other peers are to
// receive it, since SendCommand calls its method with the caller's own arguments.
bool CommandsHandler::MakeRecord(const CommandRequest& request, Command& command, SendTo to) const {
    if (command.type) {
        if (to.self && command.type->sentBy == SentBy::OwnerOfFirstEntity && !OwnsFirstObject(request)) return false;
        // Written even if only this peer runs the command, so that the method receives the same values as over the
        // network.
        command.record = WriteCommandArguments(*command.type, request.arguments, sync_);
        return true;
    }
    if (!to.others) return true;
    const Logger logger = sync_.GetLogger();
    // The guid travels with the arguments, because HandleGenericCommand on the other peer finds
    // its binding by it. If packing fails, the record stays empty and the result is false.
    if (const auto packed =
            GenericNetworkCommandArgs::SerializeCommandArgs(*command.method, sync_, request.arguments, logger))
        command.record = Impl::CreateGenericCommand(sync_.EntityID(), command.binding->guid, packed->data,
                                                    packed->entityIDs, logger);
    return command.record.has_value();
}

/// Whether this peer owns the first object among the arguments. The server checks this too, but only for commands that
/// are sent to it.
bool CommandsHandler::OwnsFirstObject(const CommandRequest& request) const {
    // Decides by the first reference alone. For (3, lampA, lampB) it skips 3, tests lampA and
    // leaves the loop, so authority over lampB does not help. Without any reference among the
    // arguments, the command is refused.
    for (const engine::Argument& argument : request.arguments) {
        const ReferenceKind kind = TypeUtils::GetReferenceKind(argument.type);
        if (kind == ReferenceKind::None) continue;
        const engine::Component* const first = sync_.SyncBehind(argument.type->getTarget(argument.value), kind);
        if (first && static_cast<const TessarySync*>(first)->HasStateAuthority()) return true;
        break;
    }
    sync_.GetLogger().Warning(Warning::ToolkitCommandValidateArguments,
                              Unable(request) + " this peer holds no state authority over its first object.");
    return false;
}

// The try block spans the whole function, so an exception from the client becomes a log line and a
// false result. Exceptions from the command's method are not caught here, because SendCommand
// calls it outside this function.
bool CommandsHandler::Send(const CommandRequest& request, const engine::Ref<TessaryBridge>& bridge, Entity entity,
                           CommandRecord record) const try {
    // In both of these cases, the client would drop the command without a log message.
    ClientCore* const client = bridge ? bridge->Client() : nullptr;
    // The entity was valid when ValidateEntities ran, but a method called since then may have
    // disconnected the bridge or destroyed the entity.
    if (!client || !client->EntityExists(entity)) {
        sync_.GetLogger().Warning(Warning::ToolkitGenericCommandSendNotExist,
                                  Format("Can't send command to entity that doesn't exist. Command={0} EntityId={1}",
                                         CommandNameOf(request), entity));
        return false;
    }
    // WhoToSendTo went by the authority that the sync reported. This asks the client just before
    // sending, so a disagreement between the two is logged and nothing is sent.
    if (request.target == MessageTarget::AuthorityOnly &&
        client->HasAuthorityOverEntity(entity, AuthorityType::State)) {
        sync_.GetLogger().Warning(Warning::ToolkitGenericCommandSendToOwned,
                                  Format("Can't send {0} command to entity that is owned. Command={1} EntityId={2}",
                                         request.target, CommandNameOf(request), entity));
        return false;
    }
    client->SendCommand(std::move(record), request.target, entity, request.channel);
    return true;
} catch (...) {
    sync_.GetLogger().Error(
        Error::ToolkitSyncCommandSendException,
        Format("error sending command {0} to {1}: {2}", CommandNameOf(request), request.target, *CurrentException()));
    return false;
}

// Receiving.

void CommandsHandler::HandleCommand(const CommandRecord& command, MessageTarget target) {
    // On an object with a baked script, all commands are matched against its rows, and generic
    // ones are not unpacked. Without a script, only generic commands can run.
    if (sync_.BakedScript()) return ReceiveBaked(command, target);
    if (const auto generic = Impl::ReceiveGenericCommand(command))
        return HandleGenericCommand(generic->name, target, generic->commandData, generic->entityIDs);
    sync_.GetLogger().Warning(
        Warning::ToolkitGenericMessageReceiveUnknown,
        Format("[tessarySync] Received unknown type of command in reflected mode: Tessary.Generated.{0}. {1}",
               command.Type().name, sync_.ToString()));
}

void CommandsHandler::ReceiveBaked(const CommandRecord& record, MessageTarget target) {
    const TessarySyncBaked& script = *sync_.BakedScript();
    const auto rows = script.Commands();
    // Compares the address of the record type, not its name, so the row and the record must refer
    // to the same CommandType object. The type alone identifies the command, as its name contains
    // the id of the row.
    const auto row = std::ranges::find(rows, &record.Type(), &TessarySyncBaked::Command::type);
    if (row == rows.end())
        return sync_.GetLogger().Warning(
            Warning::ToolkitBakedSyncReceiveCommandUnhandled,
            Format("{0} Unhandled command: Tessary.Generated.{1}.", script.Name(), record.Type().name));
    // The rows belong to the template, but the bindings belong to this object, whose list may lack
    // the guid.
    const Binding* const binding = sync_.bindings.TryGetBindingByGuid(row->id);
    if (!binding) return LogBindingMissing(row->id);
    if (AcceptsRouting(target, binding->Routing()))
        binding->GetMethodInfo()->Call(*binding->component,
                                       ReadCommandArguments(record, *row->method, sync_).Arguments());
}

void CommandsHandler::HandleGenericCommand(std::string_view commandGuid, MessageTarget target, Octets data,
                                           std::span<const Entity> entityIDs) {
    const Logger logger = sync_.GetLogger();
    const Binding* const binding = sync_.bindings.TryGetBindingByGuid(commandGuid);
    if (!binding)
        return logger.Error(Error::ToolkitSyncCommandGenericNotFound,
                            "Received generic command but the binding wasn't found.",
                            {{"guid", ToPrintable(commandGuid)}});
    if (!binding->IsMethod())
        return logger.Error(
            Error::ToolkitSyncCommandUnexpectedBindingType,
            Format("Received generic command with guid: {0}. Binding type is ValueBinding but expected CommandBinding.",
                   commandGuid));
    // Comes before the event below, so its handlers see no command that the routing forbids.
    if (!AcceptsRouting(target, binding->Routing())) return;

    // Both are taken out of the binding before the event, and the binding is not used after it,
    // because a handler may change the list of bindings.
    const engine::Ref<engine::Component> receiver = binding->component;
    const engine::Method* const method = binding->GetMethodInfo();
    if (!sync_.Notify(sync_.NetworkCommandReceived, "NetworkCommandReceived", data)) return;
    // Tested after the event, since a handler may have destroyed the receiver.
    if (!method || !receiver) return LogBindingMissing(commandGuid);
    // If the data yields no values for the method, it is not called.
    if (const auto values = GenericNetworkCommandArgs::DeserializeCommandArgs(*method, sync_, data, entityIDs, logger))
        method->Call(*receiver, values->Arguments());
}

/// Whether this peer's routing of the command allows the target, which the sender chose.
bool CommandsHandler::AcceptsRouting(MessageTarget target, MessageTarget routing) const {
    if (CanRouteMessage(target, routing)) return true;
    sync_.GetLogger().Warning(Warning::ToolkitSyncCommandInvalidRouting,
                              {{"target", target}, {"routing allowed", routing}, {"entity", sync_.EntityID()}});
    return false;
}

// Serves both receiving paths: ReceiveBaked for a guid without a binding, and HandleGenericCommand
// for a binding without a method or receiver.
void CommandsHandler::LogBindingMissing(std::string_view guid) const {
    sync_.GetLogger().Error(
        Error::ToolkitSyncCommandBindingMissing,
        Format("Trying to send command with guid {0}, but the serialized command binding is missing "
               "the method information or the receiver component. Remake the binding in the "
               "Configure window to fix the issue.",
               guid));
}

}  // namespace tessary
