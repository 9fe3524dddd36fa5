#pragma once

#include "engine/engine.h"
#include "game/service/deployment_settings.h"
#include "game/service_commands.h"

/// Helpers with which a creature logs to the console and sends commands to trainers and the player service.
namespace tessary::game {

template <class... Arguments>
void Note(std::string_view pattern, const Arguments&... arguments) {
    EngineConsole::Log(Format(pattern, arguments...));
}

/// Logs a line that occurs in every round, hit or second. It is formatted only if the Deployment asks for such lines.
template <class... Arguments>
void NoteDetail(const engine::Object& speaker, std::string_view pattern, const Arguments&... arguments) {
    const Deployment* const deployment = speaker.GetEngine().Find<Deployment>();
    if (deployment && deployment->logsStats) Note(pattern, arguments...);
}

/// Sends an ordered command; otherwise a SetBattleUI could arrive after the ClearBattleUI that ends its fight. A
/// receiver that is not networked is called directly, because a command could not name objects to it. A destroyed
/// receiver is skipped.
template <auto command, class... Arguments>
void Tell(const CommandSender::ReceiverOf<command>& receiver, const Arguments&... arguments) {
    if (!receiver) return;
    const auto sync = receiver->GetObject().template Get<TessarySync>();
    if (sync && sync->IsSynchronizedWithNetwork()) {
        SendToAuthority<command>(receiver, arguments...);
    } else {
        (*receiver.*command)(arguments...);
    }
}

/// Calls `work`, and logs its exception, because a failing receiver on this peer must not end the creature's round.
template <class Work>
void DespiteFailure(std::string_view text, Work work) {
    try {
        work();
    } catch (const std::exception& failure) {
        Note(text, failure.what());
    }
}

}  // namespace tessary::game
