/*
 * Maps each schema structure to its JSON fields by passing pairs of a key and a member to a
 * JsonRecord, whose calls can be chained. Types derived from BaseDefinition first let the base
 * name its fields, then add their own. Nested structures are passed as whole members, from
 * SchemaAsset down to the member descriptions. The keys are literals, so renaming a C++ member
 * leaves the JSON unchanged, while editing a literal changes the format.
 */
#include "foundation/settings/schema_description.h"

#include "foundation/json.h"

namespace tessary {

void BaseDefinition::DescribeJson(JsonRecord& json) { json("id", id)("name", name); }

void ComponentMemberDescription::DescribeJson(JsonRecord& json) {
    json("variableName", variableName)("generatedVariableName", generatedVariableName)("typeName", typeName);
    json("generatedTypeName", generatedTypeName)("bitMask", bitMask)("fieldOffset", fieldOffset);
    json("overrides", overrides);
}

void ComponentDefinition::DescribeJson(JsonRecord& json) {
    // The base version is hidden by this one and must be called explicitly, or id and name would
    // be missing.
    BaseDefinition::DescribeJson(json);
    json("bitMasks", bitMasks)("members", members)("overrides", overrides)("totalSize", totalSize);
    json("baseComponentName", baseComponentName)("generatedByArchetype", generatedByArchetype);
}

void CommandDefinition::DescribeJson(JsonRecord& json) {
    BaseDefinition::DescribeJson(json);
    json("members", members)("routing", routing)("totalSize", totalSize);
}

void ArchetypeItemField::DescribeJson(JsonRecord& json) { json("fieldName", fieldName)("overrides", overrides); }

// This type has no BaseDefinition, so it passes its id itself and has no "name" key.
void ArchetypeItem::DescribeJson(JsonRecord& json) {
    json("id", id)("baseComponentId", baseComponentId)("componentName", componentName)("fields", fields);
}

void ArchetypeLOD::DescribeJson(JsonRecord& json) {
    json("level", level)("items", items)("distance", distance)("excludedComponentNames", excludedComponentNames);
}

void ArchetypeDefinition::DescribeJson(JsonRecord& json) {
    BaseDefinition::DescribeJson(json);
    json("lods", lods);
}

void InputDefinition::DescribeJson(JsonRecord& json) {
    BaseDefinition::DescribeJson(json);
    json("members", members)("totalSize", totalSize);
}

void SchemaDefinition::DescribeJson(JsonRecord& json) {
    // These keys start with a capital letter, unlike those of the nested definitions.
    json("SchemaId", SchemaId)("ComponentDefinitions", ComponentDefinitions);
    json("CommandDefinitions", CommandDefinitions)("ArchetypeDefinitions", ArchetypeDefinitions);
    json("InputDefinitions", InputDefinitions);
}

void SchemaAsset::DescribeJson(JsonRecord& json) {
    json("raw", raw)("identifier", identifier)("SchemaDefinition", SchemaDefinition);
}

}  // namespace tessary
