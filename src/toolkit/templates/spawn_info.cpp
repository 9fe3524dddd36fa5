/*
 * Reads one received initial value: the member's name and type lead to a baked binding, the
 * binding to a component record, and the record's field to the caller's memory.
 */
#include "toolkit/templates/spawn_info.h"

#include "core/component_changes.h"
#include "toolkit/sync/tessary_sync.h"

namespace tessary {

void SpawnInfo::ReadBindingValue(std::string_view bindingName, const engine::ValueType& type, void* value) const {
    const Binding* const binding = prefab->GetBakedValueBinding(type, bindingName);
    if (!binding) throw Exception(Format("Could not find binding: {0}", bindingName));
    const ComponentRecord* const record = ComponentUpdates ? ComponentUpdates->Find(binding->bakedRecord->id) : nullptr;
    if (!record) throw Exception(Format("Could not find value for binding: {0}", bindingName));
    // The field's kind, known only at run time, selects T, so value must point to a MemberValue<T>
    // of that same kind.
    WithFieldType(binding->GetDescriptor()->typeData->kind, [&]<class T>(std::type_identity<T>) {
        AssignField(*static_cast<MemberValue<T>*>(value), record->Get(record->FieldAt<T>(binding->bakedField)));
    });
}

}  // namespace tessary
