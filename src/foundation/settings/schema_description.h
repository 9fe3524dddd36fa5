/*
 * Holds two separate trees of plain data about replication. One starts at SchemaAsset, which pairs
 * the source text with an optional SchemaDefinition of components, commands, archetypes and
 * inputs, and its types can describe themselves to a JsonRecord. The other starts at
 * EntitiesBakeData and lists behaviours with their synced components and commands, without JSON
 * support. Parents own their children by value, so copying a node copies everything below it.
 */
#pragma once

#include <bitset>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "foundation/net/ids.h"

/// The data structures in which tools describe the project's replication schema. The running game reads only
/// SchemaAsset::raw.
namespace tessary {

// A declaration is enough, because the record is only passed by reference here.
class JsonRecord;

using DictionaryOfStringString = std::map<std::string, std::string>;

// DescribeJson is not virtual: called through a BaseDefinition reference, it passes only id and
// name, even for a derived object.
struct BaseDefinition {
    int32_t id = 0;
    std::string name;
    void DescribeJson(JsonRecord& json);
};

// Shared by components, commands and inputs, which all keep their members in this form.
struct ComponentMemberDescription {
    std::string variableName;           ///< the name in the schema
    std::string generatedVariableName;  ///< the name in generated code
    std::string typeName;
    std::string generatedTypeName;
    std::string bitMask;
    int32_t fieldOffset = 0;
    DictionaryOfStringString overrides;
    void DescribeJson(JsonRecord& json);
};

struct ComponentDefinition : BaseDefinition {
    std::string bitMasks;
    std::vector<ComponentMemberDescription> members;
    DictionaryOfStringString overrides;
    int32_t totalSize = 0;
    // Absent is a different state from an empty name.
    std::optional<std::string> baseComponentName;
    bool generatedByArchetype = false;
    void DescribeJson(JsonRecord& json);
};

struct CommandDefinition : BaseDefinition {
    std::vector<ComponentMemberDescription> members;
    // A command whose routing is not set targets All.
    MessageTarget routing = MessageTarget::All;
    int32_t totalSize = 0;
    void DescribeJson(JsonRecord& json);
};

struct ArchetypeItemField {
    std::string fieldName;
    DictionaryOfStringString overrides;
    void DescribeJson(JsonRecord& json);
};

struct ArchetypeItem {
    int32_t id = 0;
    int32_t baseComponentId = 0;
    std::string componentName;
    std::vector<ArchetypeItemField> fields;
    void DescribeJson(JsonRecord& json);
};

// An archetype holds a list of these, each with its own items, so the same component can have
// different field overrides at different levels.
struct ArchetypeLOD {
    int32_t level = 0;
    std::vector<ArchetypeItem> items;
    float distance = 0;
    std::vector<std::string> excludedComponentNames;
    void DescribeJson(JsonRecord& json);
};

struct ArchetypeDefinition : BaseDefinition {
    std::vector<ArchetypeLOD> lods;
    void DescribeJson(JsonRecord& json);
};

struct InputDefinition : BaseDefinition {
    std::vector<ComponentMemberDescription> members;
    int32_t totalSize = 0;
    void DescribeJson(JsonRecord& json);
};

struct SchemaDefinition {
    std::string SchemaId;
    std::vector<ComponentDefinition> ComponentDefinitions;
    std::vector<CommandDefinition> CommandDefinitions;
    std::vector<ArchetypeDefinition> ArchetypeDefinitions;
    std::vector<InputDefinition> InputDefinitions;
    void DescribeJson(JsonRecord& json);
};

struct SchemaAsset {
    std::string raw;  ///< the schema's source text
    std::string identifier;
    // The member has the same name as its type, so the type must be qualified with the namespace.
    std::optional<tessary::SchemaDefinition> SchemaDefinition;
    void DescribeJson(JsonRecord& json);

    /// Compares the identifiers. A null asset counts as equal.
    int CompareTo(const SchemaAsset* other) const { return other ? identifier.compare(other->identifier) : 0; }
};

// Has one offset for each of the four definition lists in SchemaDefinition. They start at -1,
// whereas the id of a definition starts at 0.
struct IdOffsets {
    int32_t ComponentId = -1;
    int32_t CommandId = -1;
    int32_t ArchetypeId = -1;
    int32_t InputId = -1;
};

// Descriptions of the synced members and commands of object templates, for tools.

struct ComponentMember {
    std::string MemberNameInComponentData;
    std::string MemberNameInOrvelComponent;
    std::string BindingName;
    std::string BindingGuid;
    std::string BindingClassName;
    std::string PropertyGetter;
    std::string PropertySetter;
    std::string PropertyGeneratedType;
    std::string PropertyBitMask;
};

// Groups the ComponentMember entries of one component with the mask of its fields.
struct SyncedComponent {
    std::string ComponentName;
    bool NeedCachedProperty = false;
    std::string Property;
    std::string PropertyType;
    std::string OrvelComponentType;
    bool OverrideSetter = false;
    bool OverrideGetter = false;
    int32_t FieldMasks = 0;
    std::vector<ComponentMember> MembersInfo;

    // Gives 32 digits with the highest bit first, so a mask of 5 ends in 101 after 29 zeros. The
    // cast keeps the bit pattern of a negative mask: -1 gives 32 ones.
    std::string FieldMasksString() const { return std::bitset<32>(static_cast<uint32_t>(FieldMasks)).to_string(); }
};

struct CommandParameterInfo {
    std::string Name;
    std::string BakedType;
    std::string Type;
};

// Unlike CommandDefinition, this keeps the routing as text and describes parameters by their type
// names.
struct CommandDescription {
    std::string CommandName;
    std::string MethodName;
    std::string MethodDeclaringClass;
    std::string BindingName;
    std::string BindingGuid;
    std::string Routing;
    std::vector<CommandParameterInfo> ParametersInfo;
};

struct SyncedBehaviour {
    std::string BehaviourName;
    std::string UnmangledBehaviourName;
    std::string AssetId;
    std::vector<SyncedComponent> Components;
    std::vector<CommandDescription> Commands;
};

struct EntitiesBakeData {
    // Being a map, it holds one value per key and is iterated in key order, not in the order of
    // insertion.
    DictionaryOfStringString InputData;
    std::vector<SyncedBehaviour> BehaviourData;
};

}  // namespace tessary
