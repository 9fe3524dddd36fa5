/*
 * Checks that a command can be sent or received for this object and hands it to a short-lived
 * CommandsHandler. ExecuteSendCommand turns a receiver and a method key into a request, which then
 * takes the same path as one passed directly to SendCommand. Failed checks are logged and return
 * false.
 */
#include "toolkit/sync/commands_handler.h"
#include "toolkit/sync/tessary_sync.h"

// The entry points for the commands of a networked object. The work is in CommandsHandler.
namespace tessary {

bool TessarySync::SendCommand(const CommandRequest& request) {
    if (IsIncludedInSchema()) return CommandsHandler(*this).SendCommand(request);
    GetLogger().Error(Error::ToolkitSyncCommandInvalidName,
                      Format("Unable to send command '{0}' to '{1}': its template is excluded from the schema.",
                             TypeUtils::CommandName(request.targetType, request.methodName), Name()));
    return false;
}

bool TessarySync::ExecuteSendCommand(const Component* receiver, const char* methodKey, MessageTarget target,
                                     ChannelID channel, CommandArguments arguments) {
    if (!receiver) {
        GetLogger().Error(Error::ToolkitSyncCommandNonComponent);
        return false;
    }
    const engine::ClassInfo& type = receiver->GetClass();
    // The key is looked up in the class description of the receiver, and the request carries the
    // name found there instead of the key. Without a match nothing is sent.
    if (const engine::Method* const method = type.FindMethodByKey(methodKey))
        return SendCommand({type, method->name, target, arguments, channel, false, receiver});
    GetLogger().Error(
        Error::ToolkitSyncCommandInvalidName,
        Format("Unable to send a command to '{0}': the description of '{1}' lacks the method.", Name(), type.fullName));
    return false;
}

void TessarySync::ReceiveCommand(const CommandRecord& command, MessageTarget target) {
    CommandsHandler(*this).HandleCommand(command, target);
}

}  // namespace tessary
