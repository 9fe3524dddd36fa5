#pragma once

#include <vector>

#include "core/incoming/reference_resolver.h"
#include "foundation/clock.h"
#include "schema/record/command_record.h"

namespace tessary {

/// A command that waits for its entities, and is dropped if they do not arrive before the timeout.
struct ExpirableMessage {
    static constexpr TimeSpan TimeToLive = std::chrono::seconds(5);
    CommandRecord command;
    DateTime expires;
    bool HasExpired(DateTime now) const { return now >= expires; }
};

/// Buffers received entity updates and commands until they can be applied. Waiting updates of the same entity are
/// merged. It is owned by one incoming channel. Main thread only.
class ReceiveChangeBuffer {
public:
    void AddChange(IncomingUpdateHandle update);
    void AddCommand(CommandRecord command, DateTime now);

    /// Hands the resolver every update that could be applied but for its references. Nothing waits for an
    /// entity whose destroy has come: references to it become the invalid entity.
    void CollectReferences(ReferenceResolver& resolver);
    /// Moves out what can be applied: creates first, then destroys, then updates, each by fewest references. A destroy
    /// of an unknown entity is dropped.
    void TakeUpdates(std::vector<IncomingUpdateHandle>& taken, const ReferenceResolver& resolver);
    /// Moves out the commands whose target and references are there, the newest first, and drops the expired ones.
    /// An accepted transfer of authority waits for the updates of its entity, however long.
    void TakeCommands(std::vector<CommandRecord>& taken, const ReferenceResolver& resolver, DateTime now);
    /// The receiver's floating origin has moved by so much.
    void ShiftOrigin(const Vector3& shift);
    size_t Count() const { return updates_.Count() + commands_.size(); }
    void Clear();

private:
    EntityMap<IncomingUpdateHandle> updates_;
    std::vector<ExpirableMessage> commands_;
    EntitySet ended_;  // since the references were last collected
};

}  // namespace tessary
