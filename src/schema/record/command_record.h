#pragma once

#include "foundation/net/ids.h"
#include "schema/record/record.h"

namespace tessary {

/// Represents one call of a networked method, with its target entity and its arguments. This class serves all command
/// types. It has no ToString, because a command may carry a password; log its type id instead.
class CommandRecord : public Record {
public:
    /// Creates a command with all fields zero, routed to AuthorityOnly. The sender sets the target entity.
    explicit CommandRecord(const CommandType& type) : Record(type) {}
    /// Creates a command to an entity, routed to All.
    CommandRecord(const CommandType& type, tessary::Entity entity)
        : Record(type), Entity(entity), Routing(MessageTarget::All) {}
    CommandRecord(CommandRecord&&) = default;
    CommandRecord& operator=(CommandRecord&&) = default;
    CommandRecord Clone() const { return *this; }

    tessary::Entity Entity;
    tessary::ChannelID ChannelID;
    MessageTarget Routing = MessageTarget::AuthorityOnly;
    uint32_t Sender = 0;

    const CommandType& Type() const { return static_cast<const CommandType&>(*type_); }

    template <class T>
    void Set(FieldRef<T> argument, std::type_identity_t<T> value) {
        CheckType(argument.type);
        Store<T>(argument.Spec(), value);
    }

    /// Replaces arguments that refer to this entity by the invalid entity. Does not change the target.
    void NullEntityRefs(tessary::Entity entity);
    /// These map the target, then the arguments, and stop at the first failure.
    IEntityMapper::Error MapToAbsolute(IEntityMapper& mapper);
    IEntityMapper::Error MapToRelative(IEntityMapper& mapper);

    /// Writes the body, which consists only of the arguments.
    void Serialize(OutProtocolBitStream& stream) const;
    void Deserialize(InProtocolBitStream& stream);

    bool operator==(const CommandRecord& other) const = default;

private:
    CommandRecord(const CommandRecord&) = default;
};

}  // namespace tessary
