/*
 * Turns rows of baked data into one script per template, and uses the scripts to tie components to
 * the records and commands of the network definition. BakedScripts::Register feeds the rows to the
 * Add overloads, which resolve names to classes, members and records. Once all rows are in,
 * BakeBindings runs on the prefabs that are referenced directly: it matches bindings by id,
 * creates missing ones and notes in each member's binding its record and field. The definition in
 * SharedInstances must be set before Register, because the rows are resolved against it.
 */
#include "toolkit/sync/baked_script.h"

#include "engine/engine.h"
#include "engine_extras/looks/animator.h"
#include "interpolation/interpolation_settings.h"
#include "toolkit/impl.h"
#include "toolkit/shared_instances.h"
#include "toolkit/sync/tessary_sync.h"
#include "toolkit/templates/sync_config.h"
#include "toolkit/templates/sync_config_registry.h"

namespace tessary {
namespace {

using engine::ClassInfo;

constexpr std::string_view scriptPrefix = "TessarySync_", scriptNamespace = "Tessary.Generated.";

std::vector<std::string_view> IdsOf(std::string_view text) {
    // The pieces are views into text, which must outlive them. Empty pieces go, so a double space
    // does not count as an id.
    std::vector<std::string_view> ids = Split(text, ' ');
    std::erase(ids, "");
    return ids;
}

bool FitsField(const engine::ValueType* type, const FieldSpec& field) {
    const TypeData* const data = TypeUtils::Find(type);
    return data && data->kind == field.kind;
}

/// Whether a binding is that of a command, which the class of its component may describe again.
bool IsBindingOf(const Binding& binding, const engine::Method& command) {
    const Descriptor* const bound = binding.GetDescriptor();
    return bound && bound->OwnerType->IsA(command.owner()) && *bound == Descriptor::Of(*bound->OwnerType, command);
}

/// Returns data with one level of detail, so that remote copies clamp an integer to the range that is sent.
BindingArchetypeData ArchetypeDataFor(const Descriptor& descriptor, const FieldSpec& field) {
    BindingArchetypeData data(descriptor.typeData->schemaType, descriptor.valueType, false);
    if (data.IsRangeType()) data.SetRange(field.min, field.max);
    data.AddLODStep(1);
    return data;
}

}  // namespace

std::string TessarySyncBaked::Name() const { return Format("{0}{1}", scriptPrefix, templateId_); }

void TessarySyncBaked::Fail(std::string_view what) const {
    throw InvalidOperationException(Format("Template {0}: {1}.", templateId_, what));
}

// From rows to classes, members and records.

const ClassInfo& TessarySyncBaked::ClassNamed(std::string_view fullName) const {
    if (fullName == engine::Transform::Class().fullName) return engine::Transform::Class();
    if (const ClassInfo* const found = engine::FindClass(fullName)) return *found;
    Fail(Format("there is no class {0}", fullName));
}

void TessarySyncBaked::Add(const BakedPlacement& row, const BakedRows& rows) {
    constexpr std::pair<std::string_view, std::string_view> parts[] = {{"tessaryPosition", "WorldPosition"},
                                                                       {"tessaryRotation", "WorldOrientation"},
                                                                       {"tessaryLocalScale", "GenericScale"}};
    const std::vector<std::string_view> ids = IdsOf(row.ids);
    if (ids.size() > std::size(parts)) Fail("the placement has more than three ids");
    // The place of an id decides its part: the ids "a b" sync the position as a and the rotation
    // as b, and leave the scale out.
    for (size_t i = 0; i < ids.size(); ++i)
        members_.push_back({ids[i], &TessarySync::Class(), 0, parts[i].first,
                            definition_.FindComponentType(parts[i].second), 0,
                            i == 0 ? rows.positionInterpolation : rows.otherInterpolation});
}

void TessarySyncBaked::Add(const BakedGroup& row, const BakedRows& rows) {
    const ClassInfo& component = ClassNamed(row.component);
    const ComponentType* const record = definition_.FindComponentType(Format("_{0}_{1}", templateId_, row.record));
    if (!record) Fail(Format("there is no record {0} for {1}", row.record, row.component));
    const std::vector<std::string_view> ids = IdsOf(row.ids);
    // Ids and fields pair up by index, so a record of three fields needs exactly three ids, in the
    // order of its fields.
    if (ids.size() != record->fields.size())
        Fail(Format("{0} has {1} ids for {2} fields", row.component, ids.size(), record->fields.size()));

    for (uint8_t i = 0; i < ids.size(); ++i) {
        const FieldSpec& field = record->fields[i];
        // The field position of a Transform record is bound to the member localPosition; other
        // names are used as they are.
        const bool isPosition = &component == &engine::Transform::Class() && field.name == "position";
        const std::string_view name = isPosition ? "localPosition" : field.name;
        // Animator parameters differ between templates, so BakeBindings checks them.
        if (!component.IsA(engine::Animator::Class())) {
            const engine::Member* const member = component.FindMember(name);
            if (!member || !TypeUtils::IsValidBinding(*member) || !FitsField(member->type, field))
                Fail(Format("{0} has no public member {1} of the type {2}", row.component, name,
                            TypeUtils::Of(field.kind).niceName));
        }
        const auto& interpolation = isPosition ? rows.positionInterpolation : rows.otherInterpolation;
        // Only records whose traits have frames get interpolation settings. The others get null,
        // with which BakeBindings leaves a binding's settings as they are.
        members_.push_back(
            {ids[i], &component, row.occurrence, name, record, i, record->traits.frames ? interpolation : nullptr});
    }
}

void TessarySyncBaked::Add(const BakedCommand& row) {
    using Parameter = engine::Method::Parameter;
    const ClassInfo& component = ClassNamed(row.component);
    const CommandType* const type = definition_.FindCommandType(Format("_{0}_{1}", templateId_, row.id));
    if (!type) Fail(Format("there is no record {0} for {1}.{2}", row.id, row.component, row.method));

    // An entity fits several kinds of references. A TessarySync comes first, whatever the order of the overloads.
    const auto referenceKind = [](const Parameter& parameter) { return TypeUtils::GetReferenceKind(parameter.type); };
    const engine::Method* method = nullptr;
    // The callback returns false so that it sees each overload. Among those whose parameters fit
    // the fields one by one, the greater sequence of reference kinds wins: kinds 1, 3 replace 1, 2
    // because 3 is greater at the second place, but 1, 2 do not replace 1, 3. Equal sequences keep
    // the overload found first.
    component.FindMethod(row.method, [&](const engine::Method& found) {
        if (TypeUtils::IsValidBinding(found) &&
            std::ranges::equal(found.parameters, type->fields, FitsField, &Parameter::type) &&
            (!method || std::ranges::lexicographical_compare(method->parameters, found.parameters, {}, referenceKind,
                                                             referenceKind)))
            method = &found;
        return false;  // go on to the next
    });
    if (!method) Fail(Format("no public method {0}.{1} takes the record {2}", row.component, row.method, row.id));
    // The occurrence is counted from the rows before this one: the second row for the same class
    // and method gets 1 and is bound to the second such component. The order of the rows therefore
    // matters.
    const auto occurrence = std::ranges::count_if(
        commands_, [&](const Command& earlier) { return earlier.component == &component && earlier.method == method; });
    commands_.push_back({row.id, &component, static_cast<uint8_t>(occurrence), method, type});
}

const TessarySyncBaked::Command* TessarySyncBaked::FindCommand(std::string_view guid) const {
    const auto found = std::ranges::find(commands_, guid, &Command::id);
    return found == commands_.end() ? nullptr : &*found;
}

// From the script to the bindings of an object.

engine::Component& TessarySyncBaked::FindComponent(TessarySync& sync, const ClassInfo& type, size_t occurrence) const {
    size_t seen = 0;
    // Classes derived from type count as well, and so do components on inactive objects. The
    // counter rises only for a match, so with occurrence 1 and a single match the message says
    // that 2 are needed and 1 is there.
    for (const auto& component :
         sync.GetObject().GetAll<engine::Component>(engine::Where::Children, engine::Inactive::Include))
        if (component->GetClass().IsA(type) && seen++ == occurrence) return *component;
    Fail(Format("{0} needs {1} of {2} and has {3}", sync.Name(), occurrence + 1, type.fullName, seen));
}

Binding& TessarySyncBaked::MakeBinding(TessarySync& sync, const Member& member) const try {
    Binding& binding = sync.bindings.Bind(FindComponent(sync, *member.component, member.occurrence), member.name);
    // The id lets BakeBindings find this binding the next time, so baking an object twice adds no
    // second one.
    binding.guid = member.id;
    return binding;
} catch (const ArgumentException&) {
    Fail(Format("the {0} of {1} has no {2}", member.component->fullName, sync.Name(), member.name));
}

void TessarySyncBaked::BakeBindings(TessarySync& sync) const {
    const auto withId = [&](std::string_view id) -> Binding* {
        const auto found = std::ranges::find(sync.bindings, id, &Binding::guid);
        return found == sync.bindings.end() ? nullptr : found->get();
    };
    // Runs parallel to members_, so that index i in the last loop pairs a member with its binding.
    // The checks come before that loop, so a failure leaves no record or field newly written,
    // though bindings created up to then stay.
    std::vector<Binding*> bindings;
    bindings.reserve(members_.size());
    for (const Member& member : members_) {
        // A binding that the object already has under this id is kept, and only its kind is
        // checked against the field; a missing one is created.
        Binding* const stored = withId(member.id);
        bindings.push_back(stored ? stored : &MakeBinding(sync, member));
        const Descriptor* const descriptor = bindings.back()->GetDescriptor();
        if (!descriptor || !FitsField(descriptor->valueType, member.record->fields[member.field]))
            Fail(Format("{0} is no {1}", bindings.back()->FullName(),
                        TypeUtils::Of(member.record->fields[member.field].kind).niceName));
    }
    for (const Command& command : commands_) {
        if (const Binding* const stored = withId(command.id)) {
            if (IsBindingOf(*stored, *command.method)) continue;
            Fail(Format("{0} is not {1}.{2}", stored->FullName(), command.component->fullName, command.method->name));
        }
        // The parameter types are passed along with the name, so that the overload chosen by Add
        // is bound and not another of the same name.
        sync.bindings
            .Bind(FindComponent(sync, *command.component, command.occurrence), command.method->name,
                  TypeUtils::ObjectTypesAsString(*command.method, false))
            .guid = command.id;
    }

    for (size_t i = 0; i < members_.size(); ++i) {
        const Member& member = members_[i];
        Binding& binding = *bindings[i];
        binding.bakedRecord = member.record;
        binding.bakedField = member.field;
        // Settings that the binding already has win; the baked ones only fill gaps.
        if (!binding.interpolationSettings) binding.interpolationSettings = member.interpolation;
        if (!binding.archetypeData)
            binding.archetypeData = ArchetypeDataFor(*binding.GetDescriptor(), member.record->fields[member.field]);
    }
    sync.bindings.MarkChanged();
}

std::optional<ComponentRecord> TessarySyncBaked::CreateEntity(std::string_view archetypeName,
                                                              AbsoluteSimulationFrame frame) const {
    const auto found = std::ranges::find(definition_.archetypes, archetypeName, &EntityArchetype::Name);
    // The position in the definition's list serves as the index of the archetype, so the third
    // entry gives 2.
    if (found != definition_.archetypes.end())
        return Impl::CreateArchetypeComponent(static_cast<int32_t>(found - definition_.archetypes.begin()), frame);
    Log::GetLogger(Name()).Warning(
        Warning::ToolkitBakedSyncCreateEntityMissingArchetype,
        Format("Unable to find archetype {0} in dictionary. Please, bake manually (tessary > Bake)", archetypeName));
    return {};
}

// All scripts.

TessarySyncBaked& BakedScripts::ScriptOf(std::string_view templateId) {
    // The first row of a template creates its script, and later rows of any kind add to the same
    // one.
    const auto found = std::ranges::find(scripts_, templateId, &TessarySyncBaked::TemplateId);
    return found == scripts_.end() ? scripts_.emplace_back(templateId, engine_.Get<SharedInstances>().definition)
                                   : *found;
}

void BakedScripts::Register(const BakedRows& rows) {
    for (const BakedPlacement& row : rows.placements) ScriptOf(row.templateId).Add(row, rows);
    for (const BakedGroup& row : rows.groups) ScriptOf(row.templateId).Add(row, rows);
    for (const BakedCommand& row : rows.commands) ScriptOf(row.templateId).Add(row);

    // Copies of these templates need not search their components. The objects of other templates bake themselves.
    for (const auto& config : engine_.Get<TessarySyncConfigRegistry>()) {
        // Only configs whose provider refers directly to a prefab are baked here; a missing
        // config, another kind of provider or an empty reference leaves prefab null.
        auto* const provider = config ? dynamic_cast<DirectReferenceProvider*>(config->Provider()) : nullptr;
        const engine::Ref<TessarySync> prefab =
            provider && provider->prefab ? provider->LoadAsset(config->ID()) : nullptr;
        if (!prefab || prefab->usingReflection) continue;
        if (const TessarySyncBaked* const script = Find(prefab->bakedScriptType)) script->BakeBindings(*prefab);
    }
}

// The namespace is optional: Tessary.Generated.TessarySync_12 and TessarySync_12 both look for
// template 12, while 12 alone finds nothing.
const TessarySyncBaked* BakedScripts::Find(std::string_view name) const {
    if (name.starts_with(scriptNamespace)) name.remove_prefix(scriptNamespace.size());
    if (!name.starts_with(scriptPrefix)) return nullptr;
    const auto found = std::ranges::find(scripts_, name.substr(scriptPrefix.size()), &TessarySyncBaked::TemplateId);
    return found == scripts_.end() ? nullptr : &*found;
}

}  // namespace tessary
