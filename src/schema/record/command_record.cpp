/*
 * Translates the entity references of a command between peers and reads or writes its arguments.
 * The work is driven by the field list of the command's type, so no command type needs code here.
 * The target is a member outside that list, so the mapping functions handle it separately, before
 * the arguments.
 */
#include "schema/record/command_record.h"

#include "wire/streams/field_streams.h"

namespace tessary {
namespace {

/// Maps the target of a command. The same function then maps the arguments.
template <class Map>
IEntityMapper::Error MapTarget(Entity& target, Map&& map) {
    // The result goes to a temporary, so a failed mapping leaves the target unchanged.
    Entity mapped;
    const auto error = map(target, mapped);
    if (error == IEntityMapper::Error::None) target = mapped;
    return error;
}

}  // namespace

void CommandRecord::NullEntityRefs(tessary::Entity entity) {
    // The type name is qualified because the member Entity hides it inside this class.
    MapEntities([&](tessary::Entity argument, tessary::Entity& result) {
        result = argument == entity ? tessary::Entity::InvalidRelative : argument;
        return IEntityMapper::Error::None;
    });
}

IEntityMapper::Error CommandRecord::MapToAbsolute(IEntityMapper& mapper) {
    const auto map = [&](tessary::Entity entity, tessary::Entity& mapped) {
        return mapper.MapToAbsoluteEntity(entity, false, mapped);
    };
    // If an argument fails after this, the target stays mapped, so the command must not be mapped
    // again as if untouched.
    const auto error = MapTarget(Entity, map);
    return error == IEntityMapper::Error::None ? MapEntities(map) : error;
}

IEntityMapper::Error CommandRecord::MapToRelative(IEntityMapper& mapper) {
    const auto map = [&](tessary::Entity entity, tessary::Entity& mapped) {
        return mapper.MapToRelativeEntity(entity, false, mapped);
    };
    const auto error = MapTarget(Entity, map);
    return error == IEntityMapper::Error::None ? MapEntities(map) : error;
}

// Nothing here marks which arguments follow, so Deserialize must visit the same fields in the same
// order.
void CommandRecord::Serialize(OutProtocolBitStream& stream) const {
    for (const FieldSpec& argument : Fields()) WriteField(stream, argument);
}

void CommandRecord::Deserialize(InProtocolBitStream& stream) {
    for (const FieldSpec& argument : Fields()) ReadField(stream, argument);
}

}  // namespace tessary
