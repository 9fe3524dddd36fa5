#pragma once

#include "foundation/errors.h"
#include "foundation/ids.h"
#include "schema/record/entity_mapper.h"
#include "schema/record/field_values.h"

namespace tessary {

/// One call of a networked method: the entity it is addressed to and the arguments. One class serves every command
/// type. It has no text form on purpose, because a command may carry a password; log its type id.
class CommandRecord {
public:
    /// Every field zero, for AuthorityOnly; whoever sends it addresses it.
    explicit CommandRecord(const CommandType& type) : type_(&type) {}
    /// The same by type id; fails for an id that no command has.
    explicit CommandRecord(uint32_t commandType);
    /// Addressed to an entity, for All.
    CommandRecord(uint32_t commandType, tessary::Entity entity) : CommandRecord(commandType) {
        Entity = entity;
        Routing = MessageTarget::All;
    }
    CommandRecord(CommandRecord&&) = default;
    CommandRecord& operator=(CommandRecord&&) = default;
    CommandRecord Clone() const { return *this; }

    tessary::Entity Entity;
    tessary::ChannelID ChannelID;
    MessageTarget Routing = MessageTarget::AuthorityOnly;
    uint32_t Sender = 0;

    const CommandType& Type() const { return *type_; }
    uint32_t GetComponentType() const { return type_->id; }

    /// An argument. Fails for a command of another type.
    template <class T>
    T Get(CommandArgument<T> argument) const {
        CheckType(argument.type);
        return arguments_.Get<T>(argument.position);
    }
    template <class T>
    void Set(CommandArgument<T> argument, std::type_identity_t<T> value) {
        CheckType(argument.type);
        arguments_.Set<T>(type_->fields, argument.position, value);
    }
    /// An argument that is found at run time; fails when there is none or it is of another type.
    template <class T>
    CommandArgument<T> Argument(size_t index) const {
        CheckArgument(index, KindOf<T>());
        return {type_->id, static_cast<uint16_t>(index), type_->fields[index].position};
    }

    /// Calls visit(Entity) for every entity argument, valid or not; not for the target.
    template <class Visit>
    void VisitEntityRefs(Visit&& visit) const {
        for (const FieldSpec& field : type_->fields)
            if (field.kind == FieldKind::Entity) visit(arguments_.Get<tessary::Entity>(field.position));
    }
    /// Arguments that name this entity become the invalid one. The target stays.
    void NullEntityRefs(tessary::Entity entity);
    /// Map the target, then the entity arguments, and stop at the first failure.
    IEntityMapper::Error MapToAbsolute(IEntityMapper& mapper);
    IEntityMapper::Error MapToRelative(IEntityMapper& mapper);

    /// The body: the arguments, nothing else.
    void Serialize(OutProtocolBitStream& stream) const;
    void Deserialize(InProtocolBitStream& stream);

    friend bool operator==(const CommandRecord& a, const CommandRecord& b);

private:
    CommandRecord(const CommandRecord&) = default;
    void CheckType(uint32_t type) const {
        if (type != type_->id) FailType();
    }
    void CheckArgument(size_t index, FieldKind kind) const;
    [[noreturn]] void FailType() const;

    const CommandType* type_;
    FieldValues arguments_;
};

}  // namespace tessary
