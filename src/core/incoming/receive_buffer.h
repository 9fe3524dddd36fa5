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

    /// Passes the resolver every update that can be applied unless a reference is missing. References to destroyed
    /// entities are replaced by the invalid entity, so that nothing waits for them.
    void CollectReferences(ReferenceResolver& resolver);
    /// Moves the updates that can be applied to `taken`: creates first, then destroys, then updates, each sorted by the
    /// number of references. Drops the destroy of an unknown entity.
    void TakeUpdates(std::vector<IncomingUpdateHandle>& taken, const ReferenceResolver& resolver);
    /// Moves the commands whose target and references are available to `taken`, the newest first. Clears references to
    /// destroyed entities. Drops the expired commands and those to destroyed entities. An accepted transfer of
    /// authority waits for the updates of its entity, no matter how long.
    void TakeCommands(std::vector<CommandRecord>& taken, const ReferenceResolver& resolver, DateTime now);
    /// Adjusts the waiting updates after the receiver's floating origin has moved by this vector.
    void ShiftOrigin(const Vector3& shift);
    size_t Count() const { return updates_.Count() + commands_.size(); }
    void Clear();

private:
    EntityMap<IncomingUpdateHandle> updates_;
    std::vector<ExpirableMessage> commands_;
    EntitySet ended_;  // destroyed since the references were last collected
};

}  // namespace tessary
