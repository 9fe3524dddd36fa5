#pragma once

#include <deque>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/class_info.h"
#include "engine/component.h"
#include "schema/definition.h"

/// A baked script makes a template send its members and commands in the game's own records instead of generic ones. It
/// consists of table rows that name classes, members and methods as strings. The game registers them once, at start-up.
///
///     constexpr BakedPlacement placements[] = {{lamb, "33eeb34c334e45b19d2dabb5ba90ee04"}};
///     constexpr BakedGroup groups[] = {{lamb, "7142751869104881600", "Fleece", 0, "b7cdc13e... 239b9e5a..."}};
///     constexpr BakedCommand commands[] = {{lamb, "4d084e6b...", "Fleece", "Shear"}};
///     engine.Get<BakedScripts>().Register({placements, groups, commands});
///
/// The template's TessarySync stores "usingReflection": false and "bakedScriptType": "TessarySync_<template id>". It
/// needs "bindings" only to give a binding its own settings.
namespace tessary {

class Binding;
class InterpolationSettings;
class TessarySync;

/// The binding ids of a template's position, rotation and scale, as far as they are synced, separated by blanks.
struct BakedPlacement {
    std::string_view templateId, ids;
};
/// The synced members of one component: the fields of the record "_<templateId>_<record>", in their order. Occurrence
/// is the component's index among those of its class, in hierarchy order.
struct BakedGroup {
    std::string_view templateId, record, component;
    uint8_t occurrence;
    std::string_view ids;
};
/// A command, which is sent in the record "_<templateId>_<id>". The fields of the record select the overload of the
/// method. Each further row with the same method is for the next component of that class, in hierarchy order.
struct BakedCommand {
    std::string_view templateId, id, component, method;
};

/// The rows to register. Their strings must outlive the engine.
struct BakedRows {
    std::span<const BakedPlacement> placements;
    std::span<const BakedGroup> groups;
    std::span<const BakedCommand> commands;
    /// Used for members whose record has frames and whose binding has no interpolation settings. Positions have their
    /// own, because the teleport distance of a rotation is in degrees.
    engine::Ref<InterpolationSettings> positionInterpolation, otherInterpolation;
};

/// The resolved rows of one template. The engine's BakedScripts owns it. It stores no data of any object.
class TessarySyncBaked {
public:
    struct Member {
        std::string_view id;
        const engine::ClassInfo* component;
        uint8_t occurrence;
        std::string_view name;
        const ComponentType* record;
        uint8_t field;
        engine::Ref<InterpolationSettings> interpolation;
    };
    struct Command {
        std::string_view id;
        const engine::ClassInfo* component;  ///< the class in the row; the receiver may be of a derived class
        uint8_t occurrence;
        const engine::Method* method;
        const CommandType* type;
    };

    TessarySyncBaked(std::string_view templateId, const Definition& definition)
        : templateId_(templateId), definition_(definition) {}

    std::string_view TemplateId() const { return templateId_; }
    std::string Name() const;  ///< "TessarySync_<template id>"
    std::span<const Member> Members() const { return members_; }
    std::span<const Command> Commands() const { return commands_; }
    /// Finds a command by the guid of its binding. Returns null if the script does not have it.
    const Command* FindCommand(std::string_view guid) const;

    /// Adds the missing bindings to an object or a template, and assigns the record fields to the value bindings. If a
    /// component or an animator parameter is missing, assigns none and throws an InvalidOperationException.
    void BakeBindings(TessarySync& sync) const;
    /// Returns the component that names the levels of detail of a new entity. Logs a warning and returns none if the
    /// schema has no such archetype.
    std::optional<ComponentRecord> CreateEntity(std::string_view archetypeName, AbsoluteSimulationFrame frame) const;

private:
    friend class BakedScripts;
    void Add(const BakedPlacement& row, const BakedRows& rows);
    void Add(const BakedGroup& row, const BakedRows& rows);
    void Add(const BakedCommand& row);
    const engine::ClassInfo& ClassNamed(std::string_view fullName) const;
    engine::Component& FindComponent(TessarySync& sync, const engine::ClassInfo& type, size_t occurrence) const;
    Binding& MakeBinding(TessarySync& sync, const Member& member) const;
    [[noreturn]] void Fail(std::string_view what) const;

    std::string_view templateId_;
    const Definition& definition_;
    std::vector<Member> members_;
    std::vector<Command> commands_;
};

/// The scripts of one engine, available as engine.Get<BakedScripts>().
class BakedScripts {
public:
    explicit BakedScripts(engine::Engine& engine) : engine_(engine) {}

    /// Resolves the rows, and creates the bindings of the templates that need no asynchronous loading. Call it after
    /// registering the classes and configs, and before loading the first scene. Throws an InvalidOperationException
    /// that names the template, class and member if something is missing.
    void Register(const BakedRows& rows);
    /// Finds a script by the bakedScriptType that a template stores. Returns null if there is none.
    const TessarySyncBaked* Find(std::string_view name) const;

private:
    TessarySyncBaked& ScriptOf(std::string_view templateId);

    engine::Engine& engine_;
    std::deque<TessarySyncBaked> scripts_;
};

}  // namespace tessary
